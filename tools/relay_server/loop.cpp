/*
 * Runs everything on one thread: it waits in epoll until a descriptor is ready or the earliest
 * call is due, hands the events to their sources, then makes the calls whose time has come.
 * after() may be used from within either.
 */
#include "loop.h"

#include <sys/epoll.h>

#include <algorithm>
#include <array>
#include <climits>

#include "base/errors/exception.h"
#include "base/system/clocks.h"

namespace relay_server {

base::fd_handle_t loop_t::make_epoll() {
    base::fd_handle_t made(epoll_create1(EPOLL_CLOEXEC));
    if (!made.is_valid())
        throw base::unix_exception_t(errno, "epoll");
    return made;
}

bool loop_t::watch(int fd, uint32_t events, source_t& source) {
    // epoll keeps the bare address, so the source has to live as long as its descriptor is
    // watched.
    epoll_event event = {.events = events, .data = {.ptr = &source}};
    return epoll_ctl(epoll_.fd(), EPOLL_CTL_ADD, fd, &event) == 0;
}

void loop_t::after(uint32_t ms, std::function<void()> call) {
    // Time 0 sorts before any real one and makes wait_ms() return 0.
    calls_.emplace(ms == 0 ? 0 : base::monotonic_ms() + ms, std::move(call));
}

void loop_t::run() {
    std::array<epoll_event, 64> events;
    for (is_running_ = true; is_running_; call_due()) {
        const int count = epoll_wait(epoll_.fd(), events.data(), events.size(), wait_ms());
        // When a signal interrupts the wait, count is -1 and no event is read.
        for (int i = 0; i < count; ++i)
            static_cast<source_t*>(events[i].data.ptr)->on_events(events[i].events);
    }
}

int loop_t::wait_ms() const {
    if (calls_.empty())
        return -1;
    const uint64_t due = calls_.begin()->first, now = base::monotonic_ms();
    return due <= now ? 0 : static_cast<int>(std::min<uint64_t>(due - now, INT_MAX));
}

// Those that are added meanwhile wait for the next turn, or the descriptors would starve.
void loop_t::call_due() {
    if (calls_.empty())
        return;
    decltype(calls_) due;
    // Moving the due calls out first lets them add others without disturbing the loop below.
    for (const auto end = calls_.upper_bound(base::monotonic_ms()); calls_.begin() != end;)
        due.insert(due.end(), calls_.extract(calls_.begin()));
    for (const auto& [time, call] : due)
        call();
}

} // namespace relay_server
