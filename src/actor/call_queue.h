#pragma once

#include <atomic>
#include <thread>
#include <vector>

#include "base/containers/callable.h"
#include "base/errors/log.h"
#include "base/names.h"
#include "base/threads/event.h"
#include "base/threads/locks.h"

namespace fiber {

// The way into a scheduler's thread for all others. Its fibers hold it too, and those may outlive the
// scheduler: what is posted then is dropped.
class call_queue_t {
public:
    void post(callable_t<void()> call); // any thread; calls run in the order in which they were posted
    event_t& wakeup() { return wakeup_; }

    bool on_own_thread() const { return thread_ == std::this_thread::get_id(); }
    void set_own_thread() { thread_ = std::this_thread::get_id(); }

    bool is_empty() const;
    std::vector<callable_t<void()>> take(); // all that wait
    void close();

private:
    event_t wakeup_;
    std::atomic<std::thread::id> thread_;
    mutable mutex_t mutex_;
    std::vector<callable_t<void()>> calls_;
    bool is_closed_ = false;
};

// Makes a call for which nobody waits. An exception that leaves it ends that call, and is logged.
void call_guarded(const log_source_t& log, const callable_t<void()>& call);

} // namespace fiber
