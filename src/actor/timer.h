#pragma once

#include <cstdint>

#include "actor/fiber.h"
#include "actor/message.h"

namespace fiber {

// The fiber that binds a timer receives an expired_msg_t from it when the time has come, but none for a run
// that was cancelled or started anew.
class timer_t : public sender_t {
public:
    FIBER_NOTICE(expired_msg_t);

    explicit timer_t(bool bind_now = true);
    ~timer_t() { cancel(); }
    timer_t(const timer_t&) = delete;
    timer_t& operator=(const timer_t&) = delete;

    void bind(); // to the calling fiber
    void unbind();
    void start(uint32_t ms);
    void cancel();

private:
    ref_ptr<fiber_t> fiber_;
    uint64_t id_ = 0; // of the scheduler's timer; 0 before the first start, and after cancel()
};

} // namespace fiber
