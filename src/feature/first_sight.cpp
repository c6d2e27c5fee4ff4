#include "feature/first_sight.h"

#include <utility>

namespace app {

namespace {

constexpr uint64_t look_us = 50'000;
constexpr int64_t still_us = 200'000;
constexpr int64_t longest_us = 1'000'000;      // until something changes
constexpr int64_t longest_fade_us = 2'000'000; // some take a second, once the picture has been read

} // namespace

void first_sight_t::begin(std::unique_ptr<frame_consumer_t> frames) {
    const std::lock_guard guard(mutex_);
    frames_ = std::move(frames);
    if (!frames_)
        return;
    frames_->want_frames(true);
    has_changed_ = false;
    since_begin_.restart();
    timer_.start(look_us);
}

void first_sight_t::call_when_still(callable_t<void()> call) {
    const std::lock_guard guard(mutex_);
    if (frames_)
        waiting_.push_back(std::move(call));
    else
        call();
}

void first_sight_t::forget(const void* bound_object) {
    const std::lock_guard guard(mutex_);
    std::erase_if(waiting_, [&](const auto& call) { return call.bound_object() == bound_object; });
}

void first_sight_t::look() {
    const std::lock_guard guard(mutex_);
    if (!frames_)
        return;
    const bool is_first = frames_->frame().size() == extent_t();
    if (frames_->fetch() && !is_first) {
        has_changed_ = true;
        since_change_.restart();
    }
    const bool is_still = has_changed_ && since_change_.elapsed() > still_us;
    if (!is_still && since_begin_.elapsed() < (has_changed_ ? longest_fade_us : longest_us))
        return;
    frames_ = nullptr;
    timer_.stop();
    for (const auto& call : std::exchange(waiting_, {}))
        call();
}

} // namespace app
