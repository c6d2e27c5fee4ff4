#pragma once

#include <deque>
#include <mutex>
#include <optional>

#include "base/containers/callable.h"
#include "base/errors/log.h"
#include "base/threads/locks.h"

namespace base {

// Runs calls on a thread of its own, one at a time and in the order in which they were posted. Message loops,
// the workers and the control thread of a pool, and the GTK thread are dispatchers.
//
// An object that may go away while its calls are queued posts them through a msg_port_t.
class dispatcher_t {
public:
    virtual ~dispatcher_t() = default;

    // Queues the call and returns. An exception that leaves it is logged, and the next call runs. While the
    // thread isn't running, calls wait for its start.
    void post(callable_t<void()> call, const void* key = nullptr) { push({std::move(call), key}); }
    // Or drops the call and returns false.
    bool post_if_running(callable_t<void()> call, const void* key = nullptr) {
        return push({std::move(call), key}, true);
    }

    // Returns when the call has run, at once on the dispatcher's own thread, and raises what it raised. False
    // when it was cancelled or the thread isn't running. The caller holds no lock.
    bool send(callable_t<void()> call, const void* key = nullptr) {
        return run_there({std::move(call), key});
    }

    // Drops the queued calls that came with this key or are bound to this object.
    void cancel(const void* key);

    virtual bool is_current() const = 0; // whether the caller runs on the dispatcher's thread

protected:
    // A dispatcher is made of these. Its thread calls open(), then run_queued() after a wake(), and in the
    // end close(), which runs what is left. Its destructor calls clear() while it can still be posted to.
    virtual void wake(bool was_empty) = 0; // for each call that is queued, under the lock of the queue
    void open();                           // until close(), send() waits
    bool run_next();                       // whether there was a call
    void run_queued() {
        while (run_next()) {
        }
    }
    bool has_queued() const;
    void close();
    void clear(); // drops everything

private:
    friend class msg_port_t;
    struct queued_t {
        callable_t<void()> call;
        const void* key = nullptr;
        std::optional<call_guard_t> guard = std::nullopt; // of the port through which it came
    };
    bool push(queued_t queued, bool needs_thread = false); // false when the thread isn't running
    // The lock of a port is let go before the call runs.
    bool run_there(queued_t queued, std::unique_lock<std::mutex> port = {});

    log_source_t log_{"dispatcher"};
    mutable std::mutex mutex_;
    std::deque<queued_t> queue_;
    bool is_open_ = false;
};

} // namespace base
