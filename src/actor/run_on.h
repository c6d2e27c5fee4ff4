#pragma once

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/threads/dispatcher.h"

namespace fiber {

// Has a thread do what would block, while only the calling fiber waits:
//
//   bool is_saved = false;
//   if (!fiber_run_on(disk, [&] { is_saved = save(settings); }))
//       return result_quit;
//
// Returns true when the call has run, and raises what it raised. False when it never will: the thread isn't
// running, or the fiber was told to end before the call's turn came. Either way the call is over, so it may
// use the caller's locals. That is why a fiber can't end before a call that is already running. Who waits
// with a deadline afterwards asks whether it is to end: such a wait isn't told again.
bool fiber_run_on(dispatcher_t& thread, const callable_t<void()>& call, bool* is_to_end = nullptr);

} // namespace fiber
