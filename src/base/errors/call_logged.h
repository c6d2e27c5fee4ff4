#pragma once

#include "base/containers/callable.h"
#include "base/errors/log.h"

namespace base {

// Runs a call where no exception may go further, such as in a loop that many objects share. What leaves the
// call is logged at level 4, and the result is false.
bool call_logged(const log_source_t& log, const callable_t<void()>& call);

} // namespace base
