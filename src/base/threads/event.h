#pragma once

#include <mutex>
#include <vector>

#include "base/containers/callable.h"
#include "base/threads/waitable.h"

namespace base {

// Wakes a thread from any other. Signals add up to one until the waiter has taken them.
class event_t : public waitable_t {
public:
    event_t();

    void signal();
    bool reset(); // forgets a signal that nobody has taken; whether there was one
    wait_result_t wait() { return wait_for(0); }
    wait_result_t wait_for(uint32_t timeout_ms); // 0 waits without limit

    // With listeners, nobody is woken: each signal calls them, on the thread that gives it and under a lock,
    // so they only hand it on. One that nobody has taken comes at once. They are removed by their bound
    // object, and none is running any more when that returns.
    void add_listener(callable_t<void()> listener);
    void remove_listener(const void* bound_object);

    int fd() const override { return wakeup_.fd(); }
    void acknowledge() override { reset(); }

private:
    std::mutex mutex_; // keeps listeners and signals apart; who has been woken doesn't take it
    fd_handle_t wakeup_;
    std::vector<callable_t<void()>> listeners_;
};

} // namespace base
