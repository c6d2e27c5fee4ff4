/*
 * Builds a wake-up on an eventfd counter: a signal adds to it, a reset reads it back to zero, and
 * a wait polls its descriptor.
 */
#include "base/threads/event.h"

#include <sys/eventfd.h>

#include <cerrno>

#include "base/errors/exception.h"
#include "base/threads/poller.h"

namespace base {

event_t::event_t() : wakeup_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (!wakeup_.is_valid())
        throw unix_exception_t(errno, "eventfd");
}

void event_t::signal() {
    eventfd_write(wakeup_.fd(), 1);
}

// After three signals one read takes all 3; the next fails at once, since the descriptor doesn't
// block.
bool event_t::reset() {
    eventfd_t signals = 0;
    return eventfd_read(wakeup_.fd(), &signals) == 0;
}

wait_result_t event_t::wait_for(uint32_t timeout_ms) {
    poller_t poller;
    poller.add(*this, poll_read);
    return poller.wait(timeout_ms);
}

} // namespace base
