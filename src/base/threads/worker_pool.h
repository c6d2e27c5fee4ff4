#pragma once

#include <memory>

#include "base/threads/msg_loop.h"

namespace base {

// The threads on which a process works while its user interface stays free: one that controls, "ctrl", and
// the workers "wrk0", "wrk1" and so on.
//
//   worker_pool_t pool;
//   pool.start();
//   pool.call([&] { channel.start(); });     // on the control thread
//   pool.workers().post([] { compress(); }); // on a worker
//
// An object that may go away before its calls have run posts them through a msg_port_t, whose target is
// executor() or workers().
class worker_pool_t {
public:
    explicit worker_pool_t(uint32_t workers = default_worker_count());
    ~worker_pool_t();

    void start();
    void stop(); // what was posted before still runs; the pool may be started again
    bool is_running() const { return control_.is_running(); }

    // Runs a call on the control thread: at once when the caller is on it, else later. A pool that isn't
    // running drops it.
    void call(callable_t<void()> call);
    // Returns when the call has run, and raises what it raised; false when the pool isn't running. Not for
    // workers: the control thread may be waiting for them.
    bool call_wait(callable_t<void()> call);
    bool flush(); // returns when everything queued before has run
    bool is_control_thread() const { return control_.is_current(); }
    dispatcher_t& executor() { return control_; }

    // Unlike other dispatchers they run several calls at once. A call wakes one worker that has nothing to
    // do; while all are busy, the first to be free takes it.
    dispatcher_t& workers();
    uint32_t worker_count() const;

    // Runs a call once on every worker, and `done` on the last of them.
    void broadcast(const callable_t<void()>& call, const callable_t<void()>& done = {});

private:
    class worker_t;
    class workers_t;

    log_source_t log_{"worker pool"};
    const std::unique_ptr<workers_t> workers_;
    msg_loop_t control_;
};

} // namespace base
