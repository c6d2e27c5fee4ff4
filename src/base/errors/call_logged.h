#pragma once

#include <concepts>

#include "base/errors/log.h"

namespace base {

void log_exception(const log_source_t& log); // the one that is being handled, at level 4

// Runs a call where no exception may go further, such as in a loop that many objects share. What leaves the
// call is logged, and the result is false.
template <std::invocable Call>
bool call_logged(const log_source_t& log, Call&& call) {
    try {
        call();
        return true;
    } catch (...) {
        log_exception(log);
        return false;
    }
}

} // namespace base
