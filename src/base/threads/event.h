#pragma once

#include <memory>
#include <vector>

#include "base/errors/log.h"
#include "base/threads/locks.h"
#include "base/threads/waitable.h"

namespace base {

// What each worker of a pool is doing, so that a signal wakes the right one.
class slot_table_t {
public:
    explicit slot_table_t(uint32_t count) : states_(count) {}

    uint32_t count() const { return static_cast<uint32_t>(states_.size()); }
    void set_idle(uint32_t slot) { set(slot, state_t::idle); }
    void set_busy(uint32_t slot) { set(slot, state_t::busy); }
    void mark(uint32_t slot, bool on) { set(slot, on ? state_t::marked : state_t::busy); }
    bool is_marked(uint32_t slot) const;

    // An idle worker where there is one, else preferably one that is in a marked section and will soon be
    // back.
    uint32_t pick() const;

private:
    enum class state_t : uint8_t { idle, busy, marked };
    void set(uint32_t slot, state_t state);

    mutable spinlock_t lock_;
    std::vector<state_t> states_;
};

// Wakes a thread from any other. Signals add up to one until the waiter has taken them. Registered on a pool,
// it has a slot for each worker, and a signal wakes one of them.
class event_t : public waitable_t {
public:
    event_t();

    void signal();
    wait_result_t wait() { return wait_for(0); }
    wait_result_t wait_for(uint32_t timeout_ms); // 0 waits without limit

    int fd() const override { return fd_for(0); }
    int fd_for(uint32_t slot) const override;
    void acknowledge(uint32_t slot) override;
    void set_slots(std::shared_ptr<slot_table_t> workers) override;

private:
    struct slot_t {
        fd_handle_t wakeup;
        bool is_signalled = false;
    };
    void add_slot();

    log_source_t log_{"event"};
    mutable mutex_t mutex_;
    std::vector<slot_t> slots_; // never fewer than before: a thread may be waiting for any of them
    std::shared_ptr<slot_table_t> workers_;
};

} // namespace base
