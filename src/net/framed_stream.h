#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "actor/port_actor.h"
#include "base/bytes/blob.h"
#include "base/bytes/fifo.h"
#include "base/containers/callable.h"
#include "net/framing.h"
#include "net/stream.h"
#include "net/stream_worker.h"

namespace vorlix {

// Whole packets over any way for bytes that a derived class knows: connection_t has the routes between two
// computers. All runs on its owner's thread.
//
//   connect_msg_t      it is connected
//   data_msg_t         a packet
//   send_ntf_msg_t     there is room for more: the answer to request_send()
//   close_msg_t        the end, once
//
// Flow control, both ways: raw_write() takes what the way has room for, and the rest waits here, as
// pending_output() tells. Whoever can't pass on what comes calls set_receiving(false). Then raw_read() is no
// longer called, so the bytes stay with the derived class, which leaves them on the way: that slows the
// sender.
class framed_stream_t : public ref_object_t, public fiber::port_actor_t {
public:
    FIBER_NOTICE(data_msg_t, (blob_t, packet));
    FIBER_NOTICE(send_ntf_msg_t);
    FIBER_NOTICE(close_msg_t, (result_t, result));

    // As much is read before the owner has its turn, and may still come after set_receiving(false), beside
    // the packet that has begun.
    static constexpr uint32_t bytes_per_turn = 64 << 10;

    // What can't leave now leaves later, in its order. In the second form, `write` appends so many bytes,
    // which saves a copy.
    void write_packet(std::span<const uint8_t> packet);
    void write_packet(uint32_t size, const callable_t<void(byte_fifo_t&)>& write);
    uint32_t pending_output() const { return output_.size(); }
    void request_send(); // several requests get one answer

    void set_receiving(bool on);
    void set_max_packet(uint32_t bytes) { reader_.set_max_size(bytes); } // a longer one ends the stream

    void post_close(result_t result); // reads no more; only the first one counts

protected:
    // The derived class calls these: when it has connected, when it can take bytes again, and when it has
    // some. What one call of pump() leaves is read in the next turns. So if its destructor can wait, that
    // calls post_close() first.
    void post_connect() { send<connect_msg_t>(); }
    void flush(); // what raw_write() hasn't taken
    void post_send_ntf();
    void pump();

private:
    // Both return how many bytes they moved, which may be none.
    virtual uint32_t raw_write(std::span<const uint8_t> bytes) = 0;
    virtual uint32_t raw_read(std::span<uint8_t> buffer) = 0;
    // Leads to one post_send_ntf(), at once or when there is room, even if it isn't connected yet.
    virtual void raw_request_send() = 0;

    void read_for_a_turn();

    frame_reader_t reader_{framing_t::varint};
    byte_fifo_t output_;
    bool is_receiving_ = false;
    bool send_requested_ = false;
    bool is_closed_ = false;
    bool goes_on_ = false;                 // in the next turn
    std::optional<stream_worker_t> turns_; // since there was more than one
};

} // namespace vorlix
