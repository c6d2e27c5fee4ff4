#pragma once

#include "actor/fiber.h"
#include "actor/scheduler.h"
#include "base/errors/log.h"

namespace fiber {

FIBER_MSG(number_msg_t, (int, value));

inline int value_of(const ref_ptr<msg_t>& message) {
    const auto* const number = message ? msg_cast<number_msg_t>(*message) : nullptr;
    return number ? number->value : -1;
}

// Runs a test in a fiber, and returns once that and all others have ended.
inline uint32_t run_in_fiber(callable_t<void()> test) {
    if (log_file_path().is_empty())
        log_set_file_path("/dev/null");
    scheduler_t scheduler;
    fiber_create(scheduler, std::move(test));
    return scheduler.run();
}

} // namespace fiber
