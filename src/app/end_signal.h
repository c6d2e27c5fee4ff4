#pragma once

#include "base/names.h"
#include "base/threads/waitable.h"

namespace app {

// Can be read once somebody has asked this process to end, by SIGTERM, SIGINT, SIGQUIT or SIGHUP. The loop of
// the role watches it, and ends in order. From the first call on, these signals do nothing else.
waitable_t& end_signal();

} // namespace app
