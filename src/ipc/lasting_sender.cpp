/*
 * Passes records on to the service of the moment, and keeps handlers and observers itself, so that
 * a new service gets them without their owners' help. set_service() drives it: it takes the old
 * service out, waits for calls that still use it, gives the handlers to the new one and then tells
 * the observers. Observers are called without the mutex, so they may use the sender themselves.
 */
#include "ipc/lasting_sender.h"

#include <algorithm>

namespace app {

void lasting_sender_t::send(const packet_t& record) {
    const std::lock_guard guard(mutex_);
    // The lock is held through the call, so set_service() can't take the service away in the
    // middle of it.
    if (service_)
        service_->send(record);
}

uint32_t lasting_sender_t::pending_output() const {
    const std::lock_guard guard(mutex_);
    return service_ ? service_->pending_output() : 0;
}

void lasting_sender_t::add_handler(record_handler_t handler) {
    const std::lock_guard guard(mutex_);
    if (service_)
        service_->add_handler(handler);
    handlers_.emplace(handler.type, std::move(handler));
}

void lasting_sender_t::remove_handler(uint8_t type) {
    std::unique_lock lock(mutex_);
    handlers_.erase(type);
    packet_sender_t* const service = service_;
    // Entered under the lock, so that set_service() finds this use when it closes the guard.
    const call_guard_t::running_t use = service ? uses_.enter() : call_guard_t::running_t();
    lock.unlock();
    if (use) // it may wait for a handler, which may send
        service->remove_handler(type);
}

void lasting_sender_t::on_service(const void* owner, callable_t<void()> call) {
    bool is_there = false;
    {
        const std::lock_guard guard(mutex_);
        observers_.push_back({owner, call});
        // Read under the same lock as the push: a service set earlier is seen here, one set later
        // finds the observer, so none is missed or told twice.
        is_there = service_ != nullptr;
    }
    if (is_there)
        call();
}

void lasting_sender_t::forget(const void* owner) {
    std::vector<observer_t> gone;
    {
        const std::lock_guard guard(mutex_);
        const auto others =
            std::stable_partition(observers_.begin(), observers_.end(), [&](const auto& observer) {
                return observer.owner != owner;
            });
        std::move(others, observers_.end(), std::back_inserter(gone));
        observers_.erase(others, observers_.end());
    }
    // They have left the list, so no new call can begin; the wait is without the lock, which a
    // running call may need.
    for (const observer_t& observer : gone)
        observer.calls.wait();
}

void lasting_sender_t::set_service(packet_sender_t* service) {
    std::vector<std::pair<callable_t<void()>, call_guard_t::running_t>> told;
    call_guard_t old_uses;
    {
        const std::lock_guard guard(mutex_);
        std::swap(old_uses, uses_);
        service_ = nullptr;
    }
    old_uses.close();
    if (!service)
        return;
    {
        const std::lock_guard guard(mutex_);
        service_ = service; // nobody finds it without the handlers
        for (const auto& [type, handler] : handlers_)
            service->add_handler(handler);
        // Entered while the list is locked, so that a later forget() waits for the call below.
        for (const observer_t& observer : observers_)
            told.emplace_back(observer.call, observer.calls.enter());
    }
    for (const auto& [call, running] : told)
        call();
}

} // namespace app
