#pragma once

#include "app/roles.h"
#include "feature/service_process.h"

namespace app {

// After the service has ended: the new program serves in its place, as a child of this process, until it has
// reached the relay. Only then it becomes the program of this installation. Whichever that is takes this
// process over, so whoever supervises it notices nothing.
//
//   next-version ── works ──> KELVANE, and the old one is previous-version
//               └── doesn't within a minute ──> KELVANE stays, and that build isn't tried again; or a day
//                                               later, where it has only found no relay, or was late
//
// Whatever happens on the way, there is a whole program in its place. Returns where none can be started.
inline uint32_t update_trial_ms = 45000; // windows wait for a minute. Tests have less time
int finish_update(const process_start_t& start, const role_t& role, const program_update_t& update);

} // namespace app
