#pragma once

#include <cstdint>

namespace base {

uint64_t wall_clock_us(); // the calendar's time, since 1970 in UTC; it can jump
uint64_t monotonic_ms();  // since the system's start; it never goes back

void sleep_ms(uint32_t ms);

// Both belong to one thread or are guarded by their owner's lock.

class stopwatch_t {
public:
    void restart() { start_ = now(); }
    int64_t elapsed() const { return now() - start_; } // in microseconds
    void set_elapsed(int64_t us) { start_ = now() - us; }

private:
    static int64_t now();

    int64_t start_ = now();
};

// The time of something that plays at an adjustable speed and can be paused. Its reading never jumps when the
// rate changes.
class scaled_clock_t {
public:
    explicit scaled_clock_t(bool is_paused = false) : is_paused_(is_paused) {}

    uint64_t now_ms() const;
    void reset(); // to 0, running
    void set_time(uint64_t ms);

    double rate() const { return rate_; }
    void set_rate(double rate);
    bool is_paused() const { return is_paused_; }
    void set_paused(bool on);

private:
    stopwatch_t since_;
    uint64_t accumulated_ms_ = 0;
    double rate_ = 1.0;
    bool is_paused_;
};

} // namespace base
