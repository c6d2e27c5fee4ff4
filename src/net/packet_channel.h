#pragma once

#include <cstdint>
#include <span>

#include "net/packet_stream.h"
#include "net/record_port.h"

namespace vorlix {

// Tagged frames over a stream of packets. Tag 0 carries records, each other tag the bytes of its user:
//
//   u16 tag | record                                      a record_msg_t
//   u16 tag | bytes                                       a blob_msg_t
//   u16 tag | record 255 | u16 tag | record               a record with a block attached to it
//
// A packet that is nothing of this reaches the fiber as it is. Whoever owns the stream closes it.
class packet_channel_t final : public record_port_t {
public:
    // A channel that isn't started can still send, and receive one by one.
    explicit packet_channel_t(ref_ptr<packet_stream_t> stream, bool start_now = true);
    ~packet_channel_t() override { stop(); }

    result_t send(uint16_t tag, const packet_t& record, const blob_t& attached = {});
    static byte_fifo_t make_frame(uint16_t tag, const packet_t& record,
                                  const blob_t& attached); // what it sends
    result_t send_raw(uint16_t tag, std::span<const uint8_t> bytes);

    // Waits for the next packet, which has to be a record.
    result_t receive_record(ref_ptr<packet_t>& record, deadline_t deadline = {});

    packet_stream_t* packet_stream() const { return packets_.get(); }

private:
    ref_ptr<fiber::msg_t> handle(ref_ptr<fiber::msg_t> message) override;

    const ref_ptr<packet_stream_t> packets_;
};

} // namespace vorlix
