#pragma once

#include <cerrno>

#include "actor/scheduler.h"
#include "actor/wait.h"

namespace vorlix {

// Of who listens while this process has no descriptor left for a caller. The system would tell of that caller
// without pause, so nobody looks for a second.
class accept_pause_t {
public:
    accept_pause_t() = default;
    ~accept_pause_t() { end(); }
    accept_pause_t(const accept_pause_t&) = delete;
    accept_pause_t& operator=(const accept_pause_t&) = delete;

    static bool is_needed(int error) {
        return error == EMFILE || error == ENFILE || error == ENOBUFS || error == ENOMEM;
    }
    // The scheduler watches the listener, which outlives the pause.
    void begin(fiber::scheduler_t& scheduler, const base::waitable_t& listener) {
        scheduler.poll_modify(listener, 0, base::poller_t::change_t::replace);
        fiber_ = fiber::fiber_create(scheduler, [&scheduler, &listener] {
            constexpr uint32_t pause_ms = 1000;
            if (fiber::fiber_sleep(pause_ms))
                scheduler.poll_modify(listener, base::poll_read, base::poller_t::change_t::add);
        });
    }
    void end() {
        if (const auto fiber = std::exchange(fiber_, nullptr))
            fiber->quit();
    }

private:
    ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace vorlix
