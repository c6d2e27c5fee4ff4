/*
 * Each reader runs a thread that keeps its own copy of a monitor's picture up to date, so that a
 * test can compare it with the screen. The capture's callback stores the time and signals; the
 * thread then wakes, fetches a frame and copies just the blocks reported as changed, under the
 * mutex that the comparison takes too. A changed block that goes unreported therefore stays stale
 * and shows up as a difference.
 */
#pragma once

#include <cstdlib>
#include <memory>
#include <mutex>
#include <random>
#include <thread>
#include <utility>

#include "base/system/clocks.h"
#include "base/threads/event.h"
#include "base/threads/test_support.h"
#include "display/screen_capture.h"
#include "display/test_pictures.h"

// For tests: somebody who looks at a monitor.
namespace app {

// Rebuilds the picture from the blocks that are said to have changed, as another computer does. It may
// dawdle.
class test_reader_t {
public:
    test_reader_t(screen_capture_t& capture, const string_t& monitor, int most_delay_ms = 0)
        : most_delay_ms_(most_delay_ms), consumer_(capture.create_consumer(monitor, [this] {
              arrived_ms_ = monotonic_ms();
              news_.signal();
          })) {
        // Without a consumer no thread starts, so is_live() is false and the destructor has
        // nothing to join.
        if (!consumer_)
            return;
        name_ = consumer_->name();
        thread_ = std::thread(&test_reader_t::run, this);
    }
    ~test_reader_t() {
        // The flag is set before the signal, since the thread looks at it right after waking and
        // would otherwise wait again.
        is_ending_ = true;
        news_.signal();
        if (thread_.joinable())
            thread_.join();
    }

    bool is_live() const { return consumer_ && consumer_->is_live(); }
    const string_t& name() const { return name_; }
    int frames() const { return frames_; }
    uint64_t arrived_ms() const { return arrived_ms_; } // the newest frame, whether or not it was looked at
    bool sees(const surface_t& screen) const {
        const std::lock_guard guard(mutex_);
        return equal_pixels(picture_, screen);
    }

private:
    void run() {
        std::minstd_rand random;
        consumer_->want_frames(true);
        while (news_.wait(), !is_ending_) {
            if (most_delay_ms_)
                std::this_thread::sleep_for(std::chrono::milliseconds(random() % most_delay_ms_));
            if (!consumer_->fetch())
                continue;
            const std::lock_guard guard(mutex_);
            if (!picture_.has_shape_of(consumer_->frame()))
                picture_ = surface_t(consumer_->frame().size(), consumer_->frame().format());
            picture_.copy_blocks(consumer_->frame(), consumer_->changed());
            ++frames_;
        }
    }

    const int most_delay_ms_;
    // This and arrived_ms_ stand before consumer_, so that they outlive the callback that uses
    // them.
    event_t news_;
    std::atomic<uint64_t> arrived_ms_ = 0;
    const std::unique_ptr<frame_consumer_t> consumer_;
    string_t name_;
    std::atomic<bool> is_ending_ = false;
    std::atomic<int> frames_ = 0;
    mutable std::mutex mutex_; // guards the picture
    surface_t picture_;
    std::thread thread_;
};

} // namespace app
