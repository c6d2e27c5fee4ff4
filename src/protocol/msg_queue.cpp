/*
 * Delivers packets group by group: those of one group may be handled side by side, but the next
 * group waits until the last call of the one before has ended. push() sorts packets into numbered
 * groups, and run(), on whichever thread enters it, delivers from the oldest group, reports its
 * end and removes it. A reset waits for running calls, then starts the numbering anew if the
 * listener agrees. One mutex guards this state and is let go around calls to the listener.
 */
#include "protocol/msg_queue.h"

#include <algorithm>

#include "base/errors/call_logged.h"

namespace base {

namespace {

// How far the groups that have come may be ahead of one that isn't complete. Half of the 256 numbers lie
// ahead of a group and the others behind it. What is left of the first half is for groups of which nothing
// has come.
constexpr uint64_t max_ahead = 100;

} // namespace

void msg_queue_service_t::push(ref_ptr<packet_t> packet, bool is_inline) {
    std::unique_lock lock(mutex_);
    // While a reset is pending it is open which numbering will hold, so new packets are set aside
    // until finish_reset knows.
    if (reset_to_)
        after_reset_.push_back(std::move(packet));
    else
        sort_in(std::move(packet));
    // The listener is called without the lock, since it may come back with a call such as
    // pending_count(), which takes it.
    lock.unlock();
    listener_.changed();
    if (is_inline)
        run();
    else
        port_.post([this] { run(); });
}

void msg_queue_service_t::sort_in(ref_ptr<packet_t> packet) {
    // The subtraction wraps at 256: with 254 incomplete, a packet numbered 1 is 3 ahead and goes
    // to group 257. Results above 127 mean a group that lies behind.
    const auto ahead = static_cast<uint8_t>(packet->sub_id() - incomplete_);
    if (!packet->has_sub_id() || ahead > INT8_MAX || groups_[incomplete_ + ahead].missing == 0u) {
        log_write_l5(log_, "a packet of type %u comes to no open group", packet->type());
        return;
    }
    group_t& group = groups_[incomplete_ + ahead];
    // The first packet sets the count and later ones lower it: of three, they leave 2, 1 and 0. A
    // stated count of 0 is taken as 1.
    group.missing = group.missing.value_or(std::clamp(packet->sub_id_count(), 1u, 255u)) - 1;
    group.waiting.push_back(std::move(packet));

    // Moves past complete groups, and past one that lags too far. With 5 incomplete, a packet for
    // 106 is 101 ahead, so 5 is given up; 6 is then 100 behind and may stay.
    while (groups_[incomplete_].missing == 0u || groups_.rbegin()->first - incomplete_ > max_ahead) {
        if (groups_[incomplete_].missing != 0u)
            log_write_l4(log_, "packets of group %u are missing", static_cast<uint8_t>(incomplete_));
        groups_[incomplete_].missing = 0;
        // The lookup creates the next group, so the map is never empty and run() can rely on its
        // first entry.
        groups_[++incomplete_];
    }
}

uint32_t msg_queue_service_t::pending_count() const {
    const std::lock_guard guard(mutex_);
    size_t count = after_reset_.size();
    for (const auto& [number, group] : groups_)
        count += group.waiting.size();
    return static_cast<uint32_t>(count);
}

void msg_queue_service_t::reset(uint8_t group) {
    std::unique_lock lock(mutex_);
    // Only noted here; run() carries it out once no call is under way.
    reset_to_ = group;
    lock.unlock();
    run();
}

// Whoever ends the last call of a group goes on with the next one.
void msg_queue_service_t::run() {
    const auto running = runs_.enter();
    std::unique_lock lock(mutex_);
    while (is_started_ && !is_alone_) {
        const auto number = static_cast<uint8_t>(groups_.begin()->first);
        group_t& due = groups_.begin()->second;
        if (!reset_to_ && !due.waiting.empty()) {
            ref_ptr<packet_t> packet = std::move(due.waiting.front());
            due.waiting.pop_front();
            // Asks for another run before this delivery starts, so a slow packet needn't hold up
            // the rest of its group.
            if (!due.waiting.empty())
                port_.post([this] { run(); });
            call(lock, [&] {
                const ref_ptr<packet_t> delivered = std::move(packet); // let go without the lock
                listener_.changed();
                listener_.deliver(*this, delivered);
            });
        } else if (!calls_ && (reset_to_ || due.missing == 0u)) {
            // Set under the lock, so other runs leave at once while the group's end or the reset
            // is handled, and neither happens twice.
            is_alone_ = true;
            if (reset_to_) {
                finish_reset(lock);
            } else {
                call(lock, [&] { listener_.group_done(*this, number); });
                // Still the same group: while the lock was away, packets could only join groups
                // from incomplete_ on, and this one lies before it.
                groups_.erase(groups_.begin());
            }
            is_alone_ = false;
        } else {
            return;
        }
    }
}

void msg_queue_service_t::finish_reset(std::unique_lock<std::mutex>& lock) {
    bool is_allowed = false;
    // Packets that arrive during this call are still set aside, because reset_to_ stays set until
    // the answer is known.
    call(lock, [&] { is_allowed = listener_.may_reset(*this); });
    if (is_allowed) {
        incomplete_ = *reset_to_;
        groups_.clear();
        groups_[incomplete_];
    }
    reset_to_.reset();
    // After a refusal they are sorted into the old groups, which were left as they were.
    for (ref_ptr<packet_t>& packet : std::exchange(after_reset_, {}))
        sort_in(std::move(packet));
}

void msg_queue_service_t::call(std::unique_lock<std::mutex>& lock, const callable_t<void()>& call) {
    // Counted before the lock goes, so no other run can take the group for finished while this
    // call lasts.
    ++calls_;
    lock.unlock();
    call_logged(log_, call);
    lock.lock();
    --calls_;
}

void msg_queue_service_t::on_start() {
    port_.open();
    const std::lock_guard guard(mutex_);
    is_started_ = true;
    // Handles what was pushed before the start, when run() returned without delivering.
    port_.post([this] { run(); });
}

void msg_queue_service_t::on_stop() {
    std::unique_lock lock(mutex_);
    is_started_ = false;
    // Runs need the lock to end, so waiting for them below while holding it would never finish.
    lock.unlock();
    port_.close();
    runs_.wait();
}

} // namespace base
