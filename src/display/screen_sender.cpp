#include "display/screen_sender.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "base/system/clocks.h"
#include "base/threads/msg_port.h"
#include "base/threads/timers.h"
#include "display/line_room.h"

namespace app {

namespace {

// What may wait to leave this process when a frame is begun. The line's own state comes by set_line_full.
constexpr uint32_t most_pending_output = 64 * 1024;
constexpr uint64_t output_retry_us = 5'000;
// After a failure, or when the monitor isn't there yet.
constexpr uint64_t retry_us = 250'000;

constexpr uint32_t plain_scale = 1'000'000;
constexpr uint8_t no_monitor = 255;

// Which frames the viewer hasn't shown yet, and how many he may have before him: fewer when he shows one much
// later than at best, else one more (a congestion window, in frames).
class viewer_lag_t {
public:
    void add_sent(uint8_t number, uint32_t bytes, uint64_t now_ms) {
        if (frames_.size() > UINT8_MAX / 2) // he never tells
            frames_.pop_front();
        frames_.push_back({number, bytes, on_the_way() + bytes, now_ms});
    }
    void set_shown(uint8_t number, uint64_t now_ms, line_room_t& line) {
        const auto shown = std::ranges::find(frames_, number, &frame_t::number);
        if (shown == frames_.end())
            return;
        const uint64_t lag_ms = now_ms - shown->sent_ms;
        if (shown->with_before < least_large)
            follow_way(lag_ms);
        if (shown->with_before >= least_large && lag_ms >= slowest_ms_) {
            slowest_ms_ = lag_ms;
            slowest_bytes_ = shown->with_before;
        }
        if (lag_ms < least_ms_.value_or(UINT64_MAX)) {
            least_ms_ = lag_ms;
            if (slowest_ms_ > 0) // only now it is known how late that one was
                line.set_late(slowest_bytes_, slowest_ms_ - lag_ms);
        } else if (shown->with_before >= least_large) {
            const uint64_t late_ms = lag_ms - *least_ms_; // a single time, the viewer was busy
            line.set_late(shown->with_before, std::min(late_ms, std::exchange(last_late_ms_, late_ms)));
        }
        if (lag_ms > *least_ms_ + most_lag_ms)
            most_frames_ = std::max<size_t>(most_frames_ / 2, 1);
        else if (frames_.size() >= most_frames_)
            ++most_frames_;
        frames_.erase(frames_.begin(), shown + 1);
    }
    void clear() { frames_.clear(); }
    // In how many milliseconds the next frame may be begun, if the viewer tells nothing until then.
    uint64_t pause_ms(uint64_t now_ms, const line_room_t& line) const {
        if (!least_ms_ || frames_.empty() ||
            (frames_.size() < most_frames_ && on_the_way() <= line.most_on_the_way(*least_ms_)))
            return 0;
        const uint64_t lag_ms = now_ms - frames_.back().sent_ms;
        return lag_ms < longest_lag_ms ? longest_lag_ms - lag_ms : 0;
    }

private:
    static constexpr uint32_t least_large = 4096; // bytes, for which a thin line takes its time
    static constexpr uint64_t most_lag_ms = 150;
    static constexpr uint64_t longest_lag_ms = 5000; // then word of it must have got lost

    struct frame_t {
        uint8_t number;
        uint32_t bytes;
        uint32_t with_before; // all that was on the way with it
        uint64_t sent_ms;
    };
    uint32_t on_the_way() const {
        uint32_t bytes = 0;
        for (const frame_t& frame : frames_)
            bytes += frame.bytes;
        return bytes;
    }
    // What is small, and alone, takes as long as the way does. That may become longer, as for a laptop that
    // goes on over a mobile network: then nothing comes as soon as at first, however little is sent.
    void follow_way(uint64_t lag_ms) {
        constexpr uint32_t enough = 8; // for one of a few, the viewer may have been busy
        constexpr uint64_t much_longer_ms = 50;
        way_ms_ = std::min(way_ms_, lag_ms);
        if (++small_frames_ < enough)
            return;
        if (least_ms_ && way_ms_ > *least_ms_ + much_longer_ms) {
            least_ms_ = way_ms_;
            slowest_ms_ = 0;
        }
        way_ms_ = UINT64_MAX;
        small_frames_ = 0;
    }

    std::deque<frame_t> frames_;
    std::optional<uint64_t> least_ms_; // from sending to showing; none while he has told of no frame
    uint64_t slowest_ms_ = 0;          // of a large one, and what was on the way then
    uint32_t slowest_bytes_ = 0;
    uint64_t last_late_ms_ = 0;
    uint64_t way_ms_ = UINT64_MAX; // the quickest of the last small ones
    uint32_t small_frames_ = 0;
    size_t most_frames_ = 4;
};

} // namespace

class screen_sender_t::worker_t {
public:
    // What the other threads want. A step takes it all at once.
    struct wanted_t {
        coding_settings_t coding;
        bool is_enabled = false;
        line_room_t line;
        viewer_lag_t lag;
        string_t monitor; // empty until the first step has found the primary one
        std::optional<screen_layout_t> layout;
        string_t active_monitor;
        ref_ptr<cursor_shape_t> pointer;

        // What is done once.
        bool refreshes = false;
        bool resets = false;
        bool lists_monitors = false;
        bool announces_monitor = false;
        bool sends_pointer = false;
    };

    // The wanted one, or the primary one while that is gone.
    static const monitor_t* monitor_of(const wanted_t& wanted) {
        if (!wanted.layout)
            return nullptr;
        const monitor_t* const monitor = wanted.layout->find(wanted.monitor);
        return monitor ? monitor : &wanted.layout->primary();
    }

    worker_t(worker_pool_t& pool, screen_output_t& output, open_monitor_t open)
        : output_(output), open_(std::move(open)), coder_(&pool), port_(pool.workers()) {
        wanted_.coding.gets_sharp = true;
        port_.open();
    }
    ~worker_t() {
        port_.close();
        timer_.stop();
        consumer_ = nullptr;
    }

    template <class Change>
    void want(Change change) {
        {
            const std::lock_guard guard(mutex_);
            change(wanted_);
        }
        wake();
    }
    monitor_t sent_monitor() const {
        const std::lock_guard guard(mutex_);
        const monitor_t* const monitor = monitor_of(wanted_);
        return monitor ? *monitor : monitor_t();
    }

private:
    void wake() { // from any thread; the steps never overlap
        if (wakes_++ == 0)
            port_.post([this] { run(); });
    }
    void run() {
        const uint32_t seen = wakes_;
        try {
            step();
        } catch (const std::exception& error) { // the viewer may have half of a frame
            log_write_l4(log_, "a frame isn't sent: %s", error.what());
            const std::lock_guard guard(mutex_);
            wanted_.resets = true;
            timer_.start_once(retry_us);
        }
        if ((wakes_ -= seen) > 0)
            port_.post([this] { run(); });
    }

    void step();
    void send_news(const wanted_t& now);
    bool find_monitor(const wanted_t& now);
    void send_frame(const wanted_t& now);
    template <class Record>
    void send_numbered(Record&& record) {
        record.number = number_++;
        output_.send(record);
    }

    log_source_t log_{"screen sender"};
    screen_output_t& output_;
    const open_monitor_t open_;

    mutable std::mutex mutex_; // guards:
    wanted_t wanted_;

    // Only a step touches these.
    picture_coder_t coder_;
    cursor_sender_cache_t pointers_;
    std::unique_ptr<frame_consumer_t> consumer_;
    uint8_t monitor_index_ = 0;
    uint8_t number_ = 0;
    uint8_t pointer_number_ = 0;
    bool is_paused_ = false; // as the viewer knows it
    bool has_asked_ = false; // him to tell which pictures he has shown

    std::atomic<uint32_t> wakes_ = 0;
    msg_port_t port_;
    posix_timer_t timer_{[this] { wake(); }};
};

void screen_sender_t::worker_t::step() {
    wanted_t now;
    {
        const std::lock_guard guard(mutex_);
        if (wanted_.resets)
            wanted_.lag.clear(); // he may never tell of the frames before
        now = wanted_;
        wanted_.refreshes = wanted_.resets = wanted_.lists_monitors = wanted_.announces_monitor =
            wanted_.sends_pointer = false;
    }
    if (const uint64_t wait_ms = coder_.tidy(monotonic_ms()))
        timer_.start_once(wait_ms * 1000); // unless what follows has a reason to come back sooner
    send_news(now);
    if (now.refreshes)
        coder_.refresh(true);
    if (!find_monitor(now))
        return;
    consumer_->want_frames(now.is_enabled); // also while the line is full: so the rates of change stay true
    if (!now.is_enabled || now.line.is_full())
        return;
    if (const uint64_t pause_ms = now.lag.pause_ms(monotonic_ms(), now.line))
        return timer_.start_once(pause_ms * 1000);
    if (output_.pending_output() > most_pending_output)
        return timer_.start_once(output_retry_us);
    send_frame(now);
}

void screen_sender_t::worker_t::send_news(const wanted_t& now) {
    if (now.resets) {
        peer::stream_control_t control;
        control.flags = peer::stream_control_t::reset;
        send_numbered(control);
        coder_.reset();
        pointers_.clear();
    }
    peer::stream_control_t control;
    if (is_paused_ == now.is_enabled) {
        is_paused_ = !now.is_enabled;
        control.flags = is_paused_ ? peer::stream_control_t::disable : peer::stream_control_t::enable;
    }
    if (now.is_enabled && !std::exchange(has_asked_, true))
        control.flags |= peer::stream_control_t::shown;
    if (control.flags)
        send_numbered(control);
    if (now.layout && (now.lists_monitors || now.resets)) {
        peer::monitors_t list;
        for (const monitor_t& monitor : now.layout->monitors())
            list.monitors.push({monitor.is_primary,
                                monitor.rect.left,
                                monitor.rect.top,
                                monitor.rect.width(),
                                monitor.rect.height(),
                                plain_scale,
                                plain_scale});
        send_numbered(list);
    }
    if (now.layout && (now.announces_monitor || now.resets)) {
        peer::monitor_t active;
        const bool is_known = !now.active_monitor.is_empty() && now.layout->find(now.active_monitor);
        active.index = static_cast<int8_t>(is_known ? now.layout->index_of(now.active_monitor) : no_monitor);
        output_.send(active);
    }
    if (now.pointer && (now.sends_pointer || now.resets)) {
        const auto record = pointers_.pack(*now.pointer);
        record->number = pointer_number_++;
        output_.send(*record);
    }
}

// Has the consumer of the monitor ready.
bool screen_sender_t::worker_t::find_monitor(const wanted_t& now) {
    if (!now.layout || (!consumer_ && !now.is_enabled))
        return false;
    const monitor_t* const monitor = monitor_of(now);
    if (now.monitor.is_empty()) {
        const std::lock_guard guard(mutex_);
        if (wanted_.monitor.is_empty())
            wanted_.monitor = monitor->name;
    }

    const auto index = static_cast<uint8_t>(now.layout->index_of(monitor->name));
    if (consumer_ && consumer_->is_live() && consumer_->name() == monitor->name) {
        if (std::exchange(monitor_index_, index) != index)
            coder_.restart();
        return true;
    }
    log_write_l6(log_, "monitor %u, \"%s\"", index, monitor->name);
    consumer_ = nullptr;
    consumer_ = open_(monitor->name, [this] { wake(); });
    monitor_index_ = index;
    coder_.restart();
    if (!consumer_)
        timer_.start_once(retry_us); // its layout is older than ours, or newer
    return consumer_ != nullptr;
}

void screen_sender_t::worker_t::send_frame(const wanted_t& now) {
    const bool is_new = consumer_->fetch();
    const surface_t& frame = consumer_->frame();
    if (!frame.has_pixels())
        return;
    if (coder_.begin(frame, now.coding)) {
        log_write_l6(log_, "%ix%i, %s", frame.width(), frame.height(), now.coding.mode.to_string());
        peer::format_t format;
        format.monitor = monitor_index_;
        format.width = static_cast<uint32_t>(frame.width());
        format.height = static_cast<uint32_t>(frame.height());
        send_numbered(format);
    }
    if (!is_new && !coder_.pause_ms())
        return;

    const block_map_t nothing(frame.size());
    const auto batches = coder_.code({.frame = frame,
                                      .changed = is_new ? consumer_->changed() : nothing,
                                      .moved = is_new ? consumer_->moved() : nothing,
                                      .displacement = consumer_->displacement(),
                                      .rates = consumer_->change_rates(),
                                      .room = now.line.bytes()},
                                     monotonic_ms());
    const uint32_t pause_ms = coder_.pause_ms();
    if (!batches.empty()) {
        uint32_t bytes = 0;
        for (const auto& batch : batches)
            bytes += batch->luma.size() + batch->chroma.size() + batch->vp8.size();
        const std::lock_guard guard(mutex_);
        // Before it leaves, since the line may be full at once.
        wanted_.line.add_sent(bytes, !coder_.has_more(), monotonic_ms());
        wanted_.lag.add_sent(number_, bytes, monotonic_ms());
    }
    for (const auto& batch : batches) {
        batch->number = number_;
        batch->monitor = monitor_index_;
        output_.send(*batch);
    }
    number_ = static_cast<uint8_t>(number_ + !batches.empty());
    if (pause_ms > 0)
        timer_.start_once(uint64_t{pause_ms} * 1000);
}

screen_sender_t::screen_sender_t(worker_pool_t& pool, screen_output_t& output, open_monitor_t open)
    : worker_(new worker_t(pool, output, std::move(open))) {}
screen_sender_t::~screen_sender_t() = default;

void screen_sender_t::set_enabled(bool on) {
    worker_->want([&](auto& wanted) { wanted.is_enabled = on; });
}

void screen_sender_t::set_layout(const screen_layout_t& layout) {
    worker_->want([&](auto& wanted) {
        wanted.lists_monitors |= wanted.layout != layout;
        wanted.layout = layout;
    });
}

bool screen_sender_t::choose_monitor(uint32_t index) {
    bool is_there = false;
    worker_->want([&](auto& wanted) {
        const monitor_t* const monitor = wanted.layout ? wanted.layout->at(index) : nullptr;
        is_there = monitor != nullptr;
        if (monitor)
            wanted.monitor = monitor->name;
    });
    return is_there;
}

monitor_t screen_sender_t::monitor() const {
    return worker_->sent_monitor();
}

void screen_sender_t::set_line_full(bool on) {
    worker_->want([&](auto& wanted) { wanted.line.set_full(on, monotonic_ms()); });
}

void screen_sender_t::set_shown(uint8_t number) {
    worker_->want([&](auto& wanted) { wanted.lag.set_shown(number, monotonic_ms(), wanted.line); });
}

void screen_sender_t::set_level(uint32_t level, bool at_once) {
    worker_->want([&](auto& wanted) {
        wanted.coding.mode = pixel_mode_t(level, wanted.coding.mode.subsampling());
        wanted.refreshes |= at_once;
    });
}

void screen_sender_t::set_lossless(bool on) {
    worker_->want([&](auto& wanted) {
        wanted.coding.mode =
            pixel_mode_t(wanted.coding.mode.level(), on ? subsampling_t::yuv444 : subsampling_t::yuv420);
    });
}

void screen_sender_t::set_vp8_quality(uint32_t quality) {
    worker_->want([&](auto& wanted) { wanted.coding.vp8_quality = quality; });
}

void screen_sender_t::request_reset() {
    worker_->want([](auto& wanted) { wanted.resets = true; });
}

void screen_sender_t::send_pointer(const ref_ptr<cursor_shape_t>& shape) {
    worker_->want([&](auto& wanted) {
        wanted.pointer = shape;
        wanted.sends_pointer = true;
    });
}

void screen_sender_t::announce_monitor(const string_t& name) {
    worker_->want([&](auto& wanted) {
        wanted.active_monitor = name;
        wanted.announces_monitor = true;
    });
}

} // namespace app
