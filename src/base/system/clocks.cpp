/*
 * Reads the standard clocks in whole units; a scaled clock's reading is a base plus the
 * stopwatch's time multiplied by the rate, and set_time starts both anew.
 */
#include "base/system/clocks.h"

#include <chrono>
#include <thread>

namespace base {

namespace {

template <class Unit, class Clock>
int64_t read() {
    return std::chrono::duration_cast<Unit>(Clock::now().time_since_epoch()).count();
}

} // namespace

uint64_t wall_clock_us() {
    return read<std::chrono::microseconds, std::chrono::system_clock>();
}

uint64_t monotonic_ms() {
    return read<std::chrono::milliseconds, std::chrono::steady_clock>();
}

int64_t stopwatch_t::now() {
    return read<std::chrono::microseconds, std::chrono::steady_clock>();
}

uint64_t scaled_clock_t::now_ms() const {
    if (is_paused_)
        return accumulated_ms_;
    // Microseconds become milliseconds before the rate applies: 2500 at rate 2 add 5.
    return accumulated_ms_ + static_cast<uint64_t>(since_.elapsed() / 1000.0 * rate_);
}

void scaled_clock_t::set_time(uint64_t ms) {
    accumulated_ms_ = ms;
    since_.restart();
}

void scaled_clock_t::reset() {
    set_time(0);
    is_paused_ = false;
}

void scaled_clock_t::set_rate(double rate) {
    // The time so far is folded in at the old rate; otherwise the new one would apply to it too.
    set_time(now_ms());
    rate_ = rate;
}

void scaled_clock_t::set_paused(bool on) {
    // On resuming, this keeps the base but restarts the stopwatch, so the pause isn't counted.
    set_time(now_ms());
    is_paused_ = on;
}

void sleep_ms(uint32_t ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

} // namespace base
