#include "base/threads/event.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <random>

#include "base/errors/exception.h"
#include "base/threads/poller.h"

namespace base {

bool slot_table_t::is_marked(uint32_t slot) const {
    const std::lock_guard guard(lock_);
    return slot < states_.size() && states_[slot] == state_t::marked;
}

uint32_t slot_table_t::pick() const {
    static thread_local std::minstd_rand random;
    const std::lock_guard guard(lock_);
    const auto idle = std::ranges::find(states_, state_t::idle);
    if (idle != states_.end())
        return static_cast<uint32_t>(idle - states_.begin());

    const auto marked = static_cast<size_t>(std::ranges::count(states_, state_t::marked));
    size_t slot = random() % states_.size();
    while (marked && states_[slot] != state_t::marked)
        slot = (slot + 1) % states_.size();
    return static_cast<uint32_t>(slot);
}

void slot_table_t::set(uint32_t slot, state_t state) {
    const std::lock_guard guard(lock_);
    if (slot < states_.size())
        states_[slot] = state;
}

event_t::event_t() {
    add_slot();
}

void event_t::add_slot() {
    const int fd = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (fd < 0)
        throw unix_exception_t(errno, "eventfd");
    slots_.push_back({fd_handle_t(fd)});
}

void event_t::signal() {
    const std::lock_guard guard(mutex_);
    slot_t& slot = slots_[slots_.size() > 1 ? workers_->pick() : 0];
    if (!std::exchange(slot.is_signalled, true))
        eventfd_write(slot.wakeup.fd(), 1);
}

wait_result_t event_t::wait_for(uint32_t timeout_ms) {
    poller_t poller;
    poller.add(*this, poll_read);
    return poller.wait(timeout_ms);
}

int event_t::fd_for(uint32_t slot) const {
    const std::lock_guard guard(mutex_);
    return slots_[std::min<size_t>(slot, slots_.size() - 1)].wakeup.fd();
}

void event_t::acknowledge(uint32_t index) {
    const std::lock_guard guard(mutex_);
    slot_t& slot = slots_[std::min<size_t>(index, slots_.size() - 1)];
    eventfd_t signals = 0;
    if (std::exchange(slot.is_signalled, false))
        eventfd_read(slot.wakeup.fd(), &signals);
}

void event_t::set_slots(std::shared_ptr<slot_table_t> workers) {
    const std::lock_guard guard(mutex_);
    while (slots_.size() < workers->count())
        add_slot();
    workers_ = std::move(workers);
}

} // namespace base
