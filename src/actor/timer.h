#pragma once

#include <cstdint>

#include "actor/fiber.h"
#include "actor/message.h"

namespace fiber {

// What the two timers share. The fiber that binds a timer receives an expired_msg_t from it when the time has
// come, but none for a run that was cancelled or started anew.
class timer_base_t : public sender_t {
public:
    void bind(); // to the calling fiber
    void unbind();
    void cancel();

protected:
    explicit timer_base_t(bool bind_now);
    ~timer_base_t() { cancel(); }
    timer_base_t(const timer_base_t&) = delete;
    timer_base_t& operator=(const timer_base_t&) = delete;

    void start(uint32_t ms, ref_ptr<msg_t> expiry);

private:
    ref_ptr<fiber_t> fiber_;
    uint64_t id_ = 0; // of the scheduler's timer; 0 before the first start, and after cancel()
};

class timer_t : public timer_base_t {
public:
    FIBER_NOTICE(expired_msg_t);

    explicit timer_t(bool bind_now = true) : timer_base_t(bind_now) {}
    void start(uint32_t ms) { timer_base_t::start(ms, make_ref<expired_msg_t>(this)); }
};

// The n-th start after a reset waits for base + n * step + factor^n seconds, with n from 0, or the maximum.
struct backoff_settings_t {
    uint32_t base_ms = 0;
    uint32_t step_s = 0;
    uint32_t factor = 0; // 0^0 is 1: even then, the first start waits for a second
    uint32_t maximum_ms = 625000;
};
inline constexpr backoff_settings_t default_backoffs[] = {
    {.base_ms = 500},
    {.base_ms = 300000, .maximum_ms = 300000},
    {.step_s = 5},
    {.factor = 5},
    {.factor = 5},
};

// For attempts that are repeated less and less often.
class backoff_timer_t : public timer_base_t {
public:
    FIBER_NOTICE(expired_msg_t);

    explicit backoff_timer_t(const backoff_settings_t& settings = {}, bool bind_now = true)
        : timer_base_t(bind_now), settings_(settings) {}

    uint32_t start(uint32_t extra_ms = 0); // returns for how many milliseconds it waits
    void reset() { count_ = 0; }
    void step_back() { count_ -= count_ > 0; } // the next start waits as long as this one

private:
    const backoff_settings_t settings_;
    uint32_t count_ = 0;
};

} // namespace fiber
