#pragma once

#include <cstdint>

#include "actor/fiber.h"
#include "actor/port_actor.h"
#include "base/bytes/blob.h"
#include "base/errors/log.h"
#include "base/names.h"
#include "protocol/registry.h"

namespace vorlix {

// What a record becomes for the fiber that works with it, and bytes that are no record of a known class. The
// sender is the port that has received them. Of tag and channel, each port knows one, and the other is 0.
FIBER_NOTICE(record_msg_t, (ref_ptr<packet_t>, record), (uint16_t, tag), (uint16_t, channel));
FIBER_NOTICE(blob_msg_t, (blob_t, bytes), (uint16_t, tag), (uint16_t, channel));

// The record, when the message brings one of this class from this port.
template <class T>
ref_ptr<T> record_cast(const fiber::msg_t& message, const fiber::sender_t& port) {
    const auto* const received = msg_cast<record_msg_t>(message, port);
    return received ? packet_cast<T>(received->record) : nullptr;
}

// The base of what stands between a stream of packets and the fiber that works with their records: it sees
// the messages of that fiber first, and replaces the stream's.
//
//   channel->records().add<wake_request_t>();
//   while (const auto message = fiber_receive())
//       if (const auto request = record_cast<wake_request_t>(*message, *channel))
//           wake(request->devices);
class record_port_t : public ref_object_t, public fiber::port_actor_t, protected fiber::msg_handler_t {
public:
    prot_registry_t& records() { return records_; } // the classes that it reads

    void start(); // for the calling fiber, and for no other from now on
    void stop();  // also the first step in the destructor of each derived class

protected:
    record_port_t() : port_actor_t(false) {}

    // Empty when the bytes are no record of a known class.
    ref_ptr<packet_t> read_record(std::span<const uint8_t> bytes) const;

    log_source_t log_{"records"};

private:
    prot_registry_t records_;
    ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace vorlix
