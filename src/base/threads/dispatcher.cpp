#include "base/threads/dispatcher.h"

#include <algorithm>
#include <future>
#include <vector>

#include "base/errors/call_logged.h"

namespace base {

// A dropped call is always destroyed outside the lock: it may hold the last reference to an object whose
// destructor comes back here.

bool dispatcher_t::push(queued_t queued, bool needs_thread) {
    const std::lock_guard lock(mutex_);
    if (needs_thread && !is_open_)
        return false;
    queue_.push_back(std::move(queued));
    wake(queue_.size() == 1); // under the lock: when the call has run, the dispatcher may be gone
    return true;
}

bool dispatcher_t::run_there(queued_t queued, std::unique_lock<std::mutex> port) {
    if (is_current()) {
        std::optional<call_guard_t::running_t> running;
        if (queued.guard)
            running.emplace(queued.guard->enter());
        port = {};
        queued.call();
        return true;
    }
    auto task = std::make_shared<std::packaged_task<void()>>([&queued] { queued.call(); });
    std::future<void> ended = task->get_future();
    callable_t<void()> call(queued.call.bound_object(), [task = std::move(task)] { (*task)(); });
    if (!push({std::move(call), queued.key, queued.guard}, true))
        return false;
    port = {};
    try {
        ended.get();
        return true;
    } catch (const std::future_error&) { // the task was dropped
        return false;
    }
}

void dispatcher_t::cancel(const void* key) {
    if (!key)
        return;
    std::vector<queued_t> dropped;
    const std::lock_guard guard(mutex_);
    const auto others = std::stable_partition(queue_.begin(), queue_.end(), [key](const queued_t& queued) {
        return queued.key != key && queued.call.bound_object() != key;
    });
    std::move(others, queue_.end(), std::back_inserter(dropped));
    queue_.erase(others, queue_.end());
}

void dispatcher_t::open() {
    const std::lock_guard guard(mutex_);
    is_open_ = true;
}

bool dispatcher_t::has_queued() const {
    const std::lock_guard guard(mutex_);
    return !queue_.empty();
}

bool dispatcher_t::run_next() {
    std::optional<call_guard_t::running_t> running; // ends after the call has been destroyed
    queued_t next;
    {
        const std::lock_guard guard(mutex_);
        if (queue_.empty())
            return false;
        next = std::move(queue_.front());
        queue_.pop_front();
        if (next.guard)
            running.emplace(next.guard->enter());
    }
    if (next.call)
        call_logged(log_, next.call);
    return true;
}

void dispatcher_t::close() {
    for (;;) {
        run_queued();
        const std::lock_guard guard(mutex_);
        if (queue_.empty()) {
            is_open_ = false;
            return;
        }
    }
}

void dispatcher_t::clear() {
    std::deque<queued_t> dropped;
    do {
        dropped.clear();
        const std::lock_guard guard(mutex_);
        is_open_ = false;
        dropped.swap(queue_);
    } while (!dropped.empty());
}

} // namespace base
