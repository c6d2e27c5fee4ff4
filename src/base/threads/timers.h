#pragma once

#include <cstdint>
#include <memory>

#include "base/containers/callable.h"
#include "base/threads/event.h"

namespace base {

// Runs a call again and again, on a thread of its own with the name "timr". The call posts what belongs to
// another thread:
//
//   posix_timer_t blink_{[this] { port_.post([this] { toggle(); }); }};
//   blink_.start(500000);
//
// Runs never overlap: what falls due during one makes a single run after it.
class posix_timer_t {
public:
    explicit posix_timer_t(callable_t<void()> expired);
    ~posix_timer_t();
    posix_timer_t(const posix_timer_t&) = delete;
    posix_timer_t& operator=(const posix_timer_t&) = delete;

    // The first run comes one period from now, also when the timer was running.
    void start(uint64_t period_us) { arm(period_us, period_us); }
    void start_once(uint64_t delay_us) { arm(delay_us ? delay_us : 1, 0); }

    // Like destruction, it returns when a run that has begun is over, except in the call itself.
    void stop();
    bool is_running() const; // whether a run will come

private:
    struct state_t; // the thread keeps it when the timer is gone
    void arm(uint64_t first_us, uint64_t period_us);

    const std::shared_ptr<state_t> state_;
};

// An event that is signalled when its time has come, for a loop that watches it.
class timer_thread_t : public event_t {
public:
    // Replaces an earlier deadline. 0 and 1 signal at once; any other delay is at least a millisecond, so
    // that something that polls with tiny delays can't take a whole processor.
    void schedule(uint64_t delay_us);
    void cancel() { timer_.stop(); }

private:
    posix_timer_t timer_{callable_t<void()>(this, &event_t::signal)};
};

} // namespace base
