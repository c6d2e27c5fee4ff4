#pragma once

#include <atomic>

#include "base/threads/msg_port.h"

namespace base {

// A dispatcher without a thread of its own: the workers of a pool run its calls, one at a time and in order.
// What is only touched there needs no lock.
//
//   strand_t strand(pool.workers());
//   strand.post([this] { ... });
class strand_t final : public dispatcher_t {
public:
    explicit strand_t(dispatcher_t& workers);
    ~strand_t() override; // no call runs any more, and what still waits is dropped

    bool is_current() const override { return current == this; }

private:
    static inline thread_local const strand_t* current = nullptr;

    void wake(bool was_empty) override;
    void run();

    std::atomic<bool> is_awake_ = false; // a worker has been asked to run(), or does
    msg_port_t workers_;
};

} // namespace base
