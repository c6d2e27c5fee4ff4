/*
 * Implements timers with a timerfd and a detached thread that polls it. The thread and the timer
 * share the state, so the thread can outlast the timer and end by itself. Arming, stopping and
 * reading the clock happen under one mutex, while the call runs outside it; stop() and the
 * destructor then wait for a run that has begun.
 */
#include "base/threads/timers.h"

#include <poll.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <thread>

#include "base/errors/call_logged.h"
#include "base/system/dates.h"
#include "base/threads/locks.h"
#include "base/threads/thread.h"

namespace base {

struct posix_timer_t::state_t {
    log_source_t log{"timer"};
    call_guard_t runs;
    std::mutex mutex; // held to set the clock and to read it: what was stopped can't run any more
    std::shared_ptr<const callable_t<void()>> expired; // none when the timer is gone
    fd_handle_t clock;
    bool has_thread = false;

    // A first time of 0 disarms the clock, and a period of 0 lets it expire once.
    void set_clock(uint64_t first_us, uint64_t period_us) {
        const itimerspec times{.it_interval = us_to_timespec(period_us),
                               .it_value = us_to_timespec(first_us)};
        timerfd_settime(clock.fd(), 0, &times, nullptr); // nothing happens while there is no clock
    }

    void run() {
        set_current_thread_name("timr");
        pollfd polled{clock.fd(), POLLIN, 0};
        for (;;) {
            ::poll(&polled, 1, -1);
            std::unique_lock lock(mutex);
            if (!expired)
                return;
            uint64_t times = 0;
            // Takes all expirations at once, so three missed periods make one run. If the timer
            // was stopped after poll() returned, the read fails without blocking and no run
            // follows.
            if (read(clock.fd(), &times, sizeof(times)) < 0)
                continue;
            // Entered while the mutex is held, so that stop() either prevents this run or sees it
            // and waits.
            const auto running = runs.enter();
            // Keeps the callable alive when the call destroys its own timer.
            const auto call = expired;
            lock.unlock();
            call_logged(log, *call);
        }
    }
};

posix_timer_t::posix_timer_t(callable_t<void()> expired) : state_(std::make_shared<state_t>()) {
    state_->expired = std::make_shared<const callable_t<void()>>(std::move(expired));
}

posix_timer_t::~posix_timer_t() {
    std::shared_ptr<const callable_t<void()>> call;
    {
        const std::lock_guard guard(state_->mutex);
        call.swap(state_->expired);
        state_->set_clock(1, 0); // wakes the thread, which ends
    }
    state_->runs.wait();
}

void posix_timer_t::arm(uint64_t first_us, uint64_t period_us) {
    const std::lock_guard guard(state_->mutex);
    // Clock and thread come with the first arming; a timer that was never started has neither.
    if (!state_->has_thread) {
        state_->clock.reset(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK));
        if (!state_->clock.is_valid())
            throw unix_exception_t(errno, "timerfd_create");
        // Detached, because the timer may be destroyed by its own call.
        std::thread([state = state_] { state->run(); }).detach();
        state_->has_thread = true;
    }
    state_->set_clock(first_us, period_us);
}

void posix_timer_t::stop() {
    {
        const std::lock_guard guard(state_->mutex);
        state_->set_clock(0, 0);
    }
    // Waits without the mutex, because the running call may itself need it, for instance in
    // is_running().
    state_->runs.wait();
}

bool posix_timer_t::is_running() const {
    const std::lock_guard guard(state_->mutex);
    itimerspec left{};
    return timerfd_gettime(state_->clock.fd(), &left) == 0 && timespec_to_us(left.it_value) > 0;
}

void timer_thread_t::schedule(uint64_t delay_us) {
    // A delay of 2 becomes 1000, while 5000 stays as it is.
    timer_.start_once(delay_us <= 1 ? delay_us : std::max<uint64_t>(delay_us, 1000));
}

} // namespace base
