/*
 * Waits with poll() for whichever of several objects is ready first. The methods that add, change,
 * pause or remove objects only edit entries_; wait() builds the pollfd array anew from it and
 * translates the answers into ready_. Each entry and its pollfd share one index, which is how a
 * result finds its way back to the object.
 */
#include "base/threads/poller.h"

#include <algorithm>
#include <cerrno>
#include <chrono>

namespace base {

namespace {

short as_poll_events(uint32_t events) {
    return static_cast<short>((events & poll_read ? POLLIN : 0) | (events & poll_write ? POLLOUT : 0));
}

uint32_t as_events(short events) {
    return (events & POLLIN ? poll_read : 0u) | (events & POLLOUT ? poll_write : 0u) |
           (events & (POLLERR | POLLHUP) ? poll_error : 0u);
}

} // namespace

// Finds the first match, so for an object that was added twice, modify() and remove() touch only
// the earlier entry.
std::vector<poller_t::entry_t>::iterator poller_t::find(const waitable_t& object) {
    return std::ranges::find(entries_, &object, &entry_t::object);
}

void poller_t::add(waitable_t& object, uint32_t events, uint64_t user_data) {
    entries_.push_back({&object, events, user_data});
}

bool poller_t::modify(const waitable_t& object, uint32_t events, change_t change) {
    const auto entry = find(object);
    if (entry == entries_.end())
        return false;
    // With read and write set (3), keep_only with 1 leaves 1; add with 2 brings it back to 3;
    // replace with 0 keeps the entry but silences it.
    if (change == change_t::keep_only)
        entry->events &= events;
    else
        entry->events = change == change_t::add ? entry->events | events : events;
    return true;
}

bool poller_t::contains(const waitable_t& object) const {
    return const_cast<poller_t*>(this)->find(object) != entries_.end();
}

bool poller_t::remove(const waitable_t& object) {
    const auto entry = find(object);
    if (entry == entries_.end())
        return false;
    entries_.erase(entry);
    return true;
}

void poller_t::set_paused(uint64_t user_data, bool on) {
    for (entry_t& entry : entries_) {
        if (entry.user_data == user_data)
            entry.is_paused = on;
    }
}

wait_result_t poller_t::wait(uint32_t timeout_ms) {
    using clock_t = std::chrono::steady_clock;
    const auto deadline = clock_t::now() + std::chrono::milliseconds(timeout_ms);
    ready_.clear();
    polled_.clear();
    // poll() skips a negative descriptor, so a paused entry or one without events keeps its index
    // but reports nothing, not even a hang-up.
    for (const entry_t& entry : entries_)
        polled_.push_back(
            {entry.events && !entry.is_paused ? entry.object->fd() : -1, as_poll_events(entry.events), 0});
    if (polled_.empty()) {
        log_write_l4(log_, "nothing to wait for");
        return wait_result_t::failed;
    }

    // Goes round again after a signal, or when only closed descriptors answered.
    while (ready_.empty()) {
        int left = -1;
        if (timeout_ms) {
            // Rounded up, so that a rest of 0.4 ms waits 1 ms and doesn't end early. A deadline
            // that has passed gives 0, as a negative number would wait without limit.
            const auto rest = std::chrono::ceil<std::chrono::milliseconds>(deadline - clock_t::now()).count();
            left = static_cast<int>(std::clamp<int64_t>(rest, 0, INT32_MAX));
        }
        const int count = ::poll(polled_.data(), polled_.size(), left);
        if (count == 0)
            return wait_result_t::timed_out;
        if (count < 0 && errno != EINTR) {
            log_write_l4(log_, "waiting failed (%i)", errno);
            return wait_result_t::failed;
        }
        // After an interruption count is -1 and revents holds no answer, so the scan is skipped.
        for (size_t i = 0; count > 0 && i < polled_.size(); ++i) {
            if (polled_[i].revents & POLLNVAL) {
                log_write_l4(log_, "descriptor %i isn't open", polled_[i].fd);
                polled_[i].fd = -1; // it would end every further wait at once
            } else if (const uint32_t events = as_events(polled_[i].revents)) {
                ready_.push_back({entries_[i].object, events, entries_[i].user_data});
            }
        }
    }
    for (const ready_t& ready : ready_) {
        if (ready.events & poll_read)
            ready.object->acknowledge();
    }
    return wait_result_t::signalled;
}

} // namespace base
