#pragma once

#include <cstdint>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/threads/worker_pool.h"

namespace app {

// Runs call(0) to call(count - 1) on this thread, and at the same time on the pool's workers that have
// nothing else to do. Returns when all have ended, and raises what the first of them raised. A worker may
// call it, too.
void parallel_loop(worker_pool_t* pool, uint32_t count, const callable_t<void(uint32_t)>& call);

} // namespace app
