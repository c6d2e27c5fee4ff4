#pragma once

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

    int fd() const override { return wakeup_.fd(); }
    void acknowledge() override { reset(); }

private:
    fd_handle_t wakeup_;
};

} // namespace base
