#pragma once

#include <deque>

#include "base/threads/msg_port.h"
#include "base/threads/service.h"
#include "protocol/record_handlers.h"

namespace base {

// Takes records from the thread that reads a link, which goes on at once, and has a pool's workers call their
// handlers: one at a time, in the order in which the records came.
//
// While it is stopped, records wait for the next start. Once stopped, it calls no handler any more.
class record_dispatch_queue_t : public service_t {
public:
    explicit record_dispatch_queue_t(worker_pool_t& pool) : service_t(pool), port_(pool.workers()) {}
    ~record_dispatch_queue_t() override;

    // At any time, on any thread; see record_handler_table_t.
    void add_handler(record_handler_t handler) { handlers_.add(std::move(handler)); }
    void remove_handler(uint8_t type) { handlers_.remove(type); }

    void post(ref_ptr<packet_t> record);

private:
    void on_start() override;
    void on_stop() override;
    void drain();

    log_source_t log_{"record queue"};
    record_handler_table_t handlers_;
    std::mutex mutex_;
    std::deque<ref_ptr<packet_t>> records_;
    bool is_started_ = false;
    bool is_draining_ = false; // a worker has been asked to, or does it
    msg_port_t port_;
};

} // namespace base
