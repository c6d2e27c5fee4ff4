#include "base/threads/msg_port.h"

namespace base {

bool msg_port_t::open() {
    const std::lock_guard guard(mutex_);
    return !std::exchange(is_open_, true);
}

// Calls are queued under the lock: then close() finds them all.

void msg_port_t::post(callable_t<void()> call) {
    std::unique_lock lock(mutex_);
    if (is_open_) {
        target_.push({std::move(call), this, calls_});
        return;
    }
    lock.unlock();
    log_write_l7(log_, "a call came through a closed port");
}

bool msg_port_t::send(callable_t<void()> call) {
    std::unique_lock lock(mutex_);
    if (is_open_)
        return target_.run_there({std::move(call), this, calls_}, std::move(lock));
    lock.unlock();
    log_write_l7(log_, "a call came through a closed port");
    return false;
}

void msg_port_t::close() {
    const call_guard_t calls = calls_; // the port may be gone when the wait is over
    std::unique_lock lock(mutex_);
    const bool was_open = std::exchange(is_open_, false);
    lock.unlock();
    if (was_open)
        target_.cancel(this);
    calls.wait();
}

} // namespace base
