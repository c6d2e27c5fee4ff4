#pragma once

#include "base/containers/callable.h"

namespace base {

// Runs calls on a thread of its own, one at a time and in order. Message loops, the task executor of a worker
// and the GTK thread are dispatchers.
class dispatcher_t {
public:
    virtual ~dispatcher_t() = default;

    // Queues the call and returns. The key names its owner to cancel().
    virtual void post(callable_t<void()> call, const void* key = nullptr) = 0;

    // Returns when the call has run; at once on the dispatcher's own thread. The caller holds no lock.
    virtual void send(callable_t<void()> call) = 0;

    // Drops the queued calls that were posted with this key or are bound to this object.
    virtual void cancel(const void* key) = 0;
};

} // namespace base
