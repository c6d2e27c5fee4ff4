#pragma once

#include <memory>

#include "actor/fiber.h"
#include "actor/port_actor.h"
#include "base/containers/callable.h"

namespace vorlix {

// Handles messages for a stream, on a fiber of its own: the notices of the stream below, and what the stream
// posts to itself. The stream owns it, and may go at any moment, in the middle of a handler of its owner for
// instance: nobody waits for the fiber, which handles nothing from then on.
class stream_worker_t {
public:
    // From now on the lower stream, if any, reports here. The handler never waits. The worker is declared
    // behind all that its handler uses.
    stream_worker_t(fiber::scheduler_t& scheduler, fiber::port_actor_t* lower,
                    callable_t<void(const fiber::msg_t&)> handler);
    ~stream_worker_t();
    stream_worker_t(const stream_worker_t&) = delete;
    stream_worker_t& operator=(const stream_worker_t&) = delete;

    void post(ref_ptr<fiber::msg_t> message) const { fiber_->post(std::move(message)); }

private:
    const std::shared_ptr<bool> is_gone_ = std::make_shared<bool>(false);
    fiber::port_actor_t* const lower_;
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace vorlix
