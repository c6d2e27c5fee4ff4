#pragma once

#include <cstdint>
#include <mutex>

#include "base/containers/callable.h"
#include "base/names.h"
#include "protocol/packet.h"
#include "protocol/record_handlers.h"

namespace app {

// What carries records to another process, and brings others from there. For any thread.
class packet_sender_t {
public:
    virtual ~packet_sender_t() = default;

    virtual void send(const packet_t& record) = 0;
    virtual uint32_t pending_output() const = 0; // bytes that wait to leave: who produces much, pauses

    virtual void add_handler(record_handler_t handler) = 0;
    virtual void remove_handler(uint8_t type) = 0; // see record_handler_table_t
};

// The receiving half of one: reads each record and hands it to its handler.
class record_receiver_t {
public:
    void add_handler(record_handler_t handler);
    void remove_handler(uint8_t type);
    // Has the next record read, and hands it on.
    void deliver(const callable_t<ref_ptr<packet_t>(const prot_registry_t& records)>& read) const;

private:
    mutable std::mutex mutex_; // for the classes
    prot_registry_t records_;
    record_handler_table_t handlers_;
};

} // namespace app
