/*
 * Hands frames from one producer to several consumers, which may run on other threads. submit()
 * stores the newest frame and adds its changes to what each consumer has gathered; fetch() takes
 * the frame with all changes since that consumer's last one, so frames can be skipped without
 * losing any. The exchange between them is shared and outlives either end. Its mutex is released
 * before a listener is called, because the callbacks may come back for it.
 */
#include "display/frame_exchange.h"

#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

#include "base/errors/exception.h"
#include "base/system/clocks.h"
#include "base/threads/locks.h"

namespace app {

// What one end is told by the other, on the other's thread, for as long as the listener is there.
struct frame_listener_t {
    explicit frame_listener_t(callable_t<void()> c) : call(std::move(c)) {}

    // Does nothing once the guard is closed. A list of listeners made earlier may still hold this
    // one, so a late notice is normal.
    void notify() const {
        if (const auto running = guard.enter(); running && call)
            call();
    }

    const callable_t<void()> call;
    call_guard_t guard;
};

using listeners_t = std::vector<std::shared_ptr<frame_listener_t>>;

static void notify_all(const listeners_t& listeners) {
    for (const auto& listener : listeners)
        listener->notify();
}

struct frame_exchange_t : ref_object_t {
    frame_exchange_t(string_t n, callable_t<void()> demand_changed)
        : name(std::move(n)), producer(std::make_shared<frame_listener_t>(std::move(demand_changed))) {}

    // Returns shared pointers rather than consumers: the caller notifies after it has released the
    // mutex, when a consumer may already be gone.
    listeners_t waiting_consumers() const { // under the mutex
        listeners_t listeners;
        for (const frame_consumer_t* consumer : consumers) {
            if (consumer->wants_frames_)
                listeners.push_back(consumer->listener_);
        }
        return listeners;
    }

    const string_t name;
    const std::shared_ptr<frame_listener_t> producer;

    std::mutex mutex; // guards all below, and what gathers in the consumers
    surface_t newest;
    uint64_t number = 0; // of the newest frame; the first has 1
    change_rate_map_t rates;
    std::vector<frame_consumer_t*> consumers;
    bool is_live = true;
};

frame_consumer_t::frame_consumer_t(ref_ptr<frame_exchange_t> exchange, callable_t<void()> notify)
    : exchange_(std::move(exchange)), listener_(std::make_shared<frame_listener_t>(std::move(notify))) {
    const std::lock_guard guard(exchange_->mutex);
    exchange_->consumers.push_back(this);
}

frame_consumer_t::~frame_consumer_t() {
    {
        // First out of the list, so that no frame gathers here any more, then the guard, for
        // notices already under way. The producer is told last and without the mutex, as it may
        // ask has_consumers().
        const std::lock_guard guard(exchange_->mutex);
        std::erase(exchange_->consumers, this);
    }
    listener_->guard.close();
    exchange_->producer->notify();
}

const string_t& frame_consumer_t::name() const {
    return exchange_->name;
}

bool frame_consumer_t::is_live() const {
    const std::lock_guard guard(exchange_->mutex);
    return exchange_->is_live;
}

void frame_consumer_t::want_frames(bool on) {
    bool is_other = false;
    bool has_news = false;
    {
        const std::lock_guard guard(exchange_->mutex);
        is_other = wants_frames_ != on;
        // A frame that came while none were wanted notified nobody here. Whoever starts to want
        // them is told of it now, on its own thread, and likewise if the producer has gone;
        // otherwise it might wait for ever.
        has_news = on && is_other && (fetched_number_ != exchange_->number || !exchange_->is_live);
        wants_frames_ = on;
    }
    if (is_other)
        exchange_->producer->notify();
    if (has_news)
        listener_->notify();
}

// Called under the mutex. After a change of shape the old blocks and displacement mean nothing, so
// nothing is merged until fetch() has made a map of the new size.
void frame_consumer_t::gather(const block_map_t& changed, point_t displacement, bool is_all_new) {
    if (is_all_new || is_all_new_) {
        is_all_new_ = true;
        gathered_displacement_ = {};
        return;
    }
    gathered_changes_.merge(changed);
    // What went away and came back has not moved. What went further than any picture reaches is forgotten.
    constexpr int32_t farthest = 1 << 20;
    // Two scrolls by 10 and -10 add up to none. The limit also keeps the sum far from overflowing.
    gathered_displacement_ += displacement;
    if (std::abs(gathered_displacement_.x) > farthest || std::abs(gathered_displacement_.y) > farthest)
        gathered_displacement_ = {};
}

bool frame_consumer_t::fetch() {
    surface_t frame;
    bool is_all_new = false;
    {
        const std::lock_guard guard(exchange_->mutex);
        // Nothing new since the last call: the frame and its maps stay as they are.
        if (fetched_number_ == exchange_->number)
            return false;
        fetched_number_ = exchange_->number;
        frame = exchange_->newest;
        is_all_new = std::exchange(is_all_new_, false);
        if (is_all_new)
            changed_ = gathered_changes_ = block_map_t(frame.size());
        else
            std::swap(changed_, gathered_changes_);
        gathered_changes_.clear();
        displacement_ = std::exchange(gathered_displacement_, {});
    }
    if (is_all_new)
        changed_.fill();
    // Compares with the frame fetched before, so frame_ may be replaced only after this.
    moved_ = displacement_ == point_t() ? block_map_t(frame.size())
                                        : moved_blocks(changed_, frame_, frame, displacement_);
    frame_ = std::move(frame);
    return true;
}

change_rate_map_t frame_consumer_t::change_rates() const {
    const std::lock_guard guard(exchange_->mutex);
    exchange_->rates.end_period(monotonic_ms());
    // A copy, as the rates may change once the mutex is released.
    return exchange_->rates;
}

frame_producer_t::frame_producer_t(string_t name, callable_t<void()> demand_changed)
    : exchange_(make_ref<frame_exchange_t>(std::move(name), std::move(demand_changed))) {}

frame_producer_t::~frame_producer_t() {
    // From here on consumers can't call into the producer's owner. Those that wait are told, so
    // that they notice is_live() has become false; the others learn of it when they want frames
    // again.
    exchange_->producer->guard.close();
    listeners_t listeners;
    {
        const std::lock_guard guard(exchange_->mutex);
        exchange_->is_live = false;
        listeners = exchange_->waiting_consumers();
    }
    notify_all(listeners);
}

std::unique_ptr<frame_consumer_t> frame_producer_t::create_consumer(callable_t<void()> notify) {
    std::unique_ptr<frame_consumer_t> consumer(new frame_consumer_t(exchange_, std::move(notify)));
    exchange_->producer->notify();
    return consumer;
}

bool frame_producer_t::has_consumers() const {
    const std::lock_guard guard(exchange_->mutex);
    return !exchange_->waiting_consumers().empty();
}

bool frame_producer_t::is_used() const {
    const std::lock_guard guard(exchange_->mutex);
    return !exchange_->consumers.empty();
}

// The result refers to a member and holds until the next call. A frame without any change gets no
// number and notifies nobody.
const block_map_t& frame_producer_t::submit(const surface_t& frame, const block_map_t* damage) {
    const surface_t last = exchange_->newest; // which only this thread replaces
    changed_ = changed_blocks(last, frame, damage);
    if (!changed_.is_marked())
        return changed_;

    const uint64_t now = monotonic_ms();
    const bool has_new_shape = !last.has_shape_of(frame);
    // Detected before the mutex is taken, so consumers needn't wait for it. Frames of different
    // shapes can't be compared, so they have no displacement.
    const point_t displacement =
        has_new_shape ? point_t() : scroll_detector_.detect(last, frame, changed_, now);

    listeners_t listeners;
    {
        const std::lock_guard guard(exchange_->mutex);
        exchange_->newest = frame;
        ++exchange_->number;
        if (has_new_shape)
            exchange_->rates = change_rate_map_t(frame.size(), now);
        exchange_->rates.count(changed_, now);
        // Every consumer gathers, even one that wants no frames now, or its next fetch() would
        // miss these changes. Only the waiting ones are notified.
        for (frame_consumer_t* consumer : exchange_->consumers)
            consumer->gather(changed_, displacement, has_new_shape);
        listeners = exchange_->waiting_consumers();
    }
    notify_all(listeners);
    return changed_;
}

} // namespace app
