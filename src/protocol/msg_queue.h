#pragma once

#include <deque>
#include <map>
#include <optional>

#include "base/threads/msg_port.h"
#include "base/threads/service.h"
#include "protocol/packet.h"

namespace base {

class msg_queue_service_t;

// Whom a queue serves. It is called on several threads, and without a lock.
class msg_queue_listener_t {
public:
    virtual ~msg_queue_listener_t() = default;
    virtual void deliver(msg_queue_service_t& queue, const ref_ptr<packet_t>& packet) = 0;

    // While one of these two runs, nothing else is delivered.
    virtual void group_done(msg_queue_service_t& /*queue*/, uint8_t /*group*/) {}
    virtual bool may_reset(msg_queue_service_t& /*queue*/) { return false; } // or reset() does nothing

    virtual void changed() {} // other packets wait than before
};

// Puts the packets of a stream back into the order of their numbers (packet_t::sub_id), from 0 on, when they
// come over several threads or links. Packets that share a number are a group, such as the parts of a
// picture:
//
//   0   1 1 1   2   3 3   4 ...
//       └─┬─┘   └ delivered when group_done() has returned for group 1
//         └ delivered at the same time, as far as there are workers
//
// A peer can't hold it up for long: when groups come that are far ahead of the one that is due, that one ends
// with what has come of it. What comes for a group that is over, or without a number, is dropped.
class msg_queue_service_t : public service_t {
public:
    msg_queue_service_t(worker_pool_t& pool, msg_queue_listener_t& listener)
        : service_t(pool), listener_(listener), port_(pool.workers()) {}

    // On any thread, which also delivers what is due, unless that is left to the workers. While the queue is
    // stopped, packets wait for its start.
    void push(ref_ptr<packet_t> packet, bool is_inline = true);

    // Drops what waits and goes on with another group, as soon as nothing is being delivered. What is pushed
    // from now on counts from there.
    void reset(uint8_t group);

    uint32_t pending_count() const;

private:
    struct group_t {
        std::optional<uint32_t> missing; // packets that have still to come; the first tells how many they are
        std::deque<ref_ptr<packet_t>> waiting;
    };

    void on_start() override;
    void on_stop() override;
    void sort_in(ref_ptr<packet_t> packet);
    void run();
    void finish_reset(std::unique_lock<std::mutex>& lock);
    void call(std::unique_lock<std::mutex>& lock, const callable_t<void()>& call);

    log_source_t log_{"message queue"};
    msg_queue_listener_t& listener_;
    mutable std::mutex mutex_;
    bool is_started_ = false;

    // From the group that is due to the first that isn't complete there are all, then those of which
    // something has come.
    std::map<uint64_t, group_t> groups_{{0, {}}};
    uint64_t incomplete_ = 0;

    uint32_t calls_ = 0; // of the listener, that run
    bool is_alone_ = false;
    std::optional<uint8_t> reset_to_;
    std::deque<ref_ptr<packet_t>> after_reset_;

    const call_guard_t runs_;
    msg_port_t port_;
};

} // namespace base
