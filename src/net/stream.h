#pragma once

#include <cstdint>
#include <span>

#include "actor/message.h"
#include "actor/port_actor.h"
#include "actor/wait.h"
#include "base/bytes/blob.h"
#include "base/bytes/fifo.h"
#include "base/errors/result.h"
#include "base/names.h"

namespace vorlix {

using fiber::deadline_t;

// What streams, sockets and connectors report to the fiber of their owner. The sender tells which one it was.
FIBER_NOTICE(connect_msg_t);
FIBER_NOTICE(accept_msg_t);
FIBER_NOTICE(readable_msg_t);
FIBER_NOTICE(writable_msg_t);
FIBER_NOTICE(close_msg_t);                                          // the other end has closed it
FIBER_NOTICE(error_msg_t, (result_t, result));                      // it is of no more use
FIBER_NOTICE(packet_msg_t, (blob_t, bytes), (bool, is_continuous)); // not asked for one by one

// A way for bytes between two computers: a TCP socket, or a layer (TLS, a proxy's tunnel) over another
// stream. It belongs to one fiber, and never makes it wait: whoever could read or write less than wanted asks
// to be told, and receives one message when it is worth trying again.
//
//   uint32_t count = 0;
//   if (const result_t result = stream->read(buffer, count); !result.is_success())
//       return result;                      // result_closed: the other end has ended it
//   if (count < buffer.size())
//       stream->request_readable();         // then a readable_msg_t comes
class stream_t : public ref_object_t, public fiber::port_actor_t {
public:
    // Both succeed with a count of 0 when nothing can be done now. A read that succeeds may leave bytes
    // behind.
    virtual result_t read(std::span<uint8_t> buffer, uint32_t& count) = 0;
    virtual result_t write(std::span<const uint8_t> bytes, uint32_t& count) = 0;

    virtual void request_readable() = 0; // also for the end, or an error
    virtual void request_writable() = 0;

    // To the same address as before. Waits, as everything that takes a deadline.
    virtual result_t reconnect(deadline_t deadline);

    virtual stream_t& base() { return *this; }                  // the one at the bottom
    virtual stream_t* layer(uint32_t /*n*/) { return nullptr; } // 0 is this one, from the second layer up
};

// What waits runs on the stream's fiber, returns the stream's result when it fails, result_timeout, or
// result_quit when the fiber is to end. Other messages stay in their order.
result_t stream_write_all(stream_t& stream, std::span<const uint8_t> bytes, deadline_t deadline = {});
result_t stream_read_exact(stream_t& stream, std::span<uint8_t> buffer, deadline_t deadline = {});

// For one notice of the stream, as in stream_wait_for<connect_msg_t>(*stream, deadline).
template <class Notice>
result_t stream_wait_for(const stream_t& stream, deadline_t deadline) {
    const auto got = fiber::fiber_wait_for<Notice, close_msg_t, error_msg_t>(stream, deadline);
    if (!got.message)
        return got.timed_out ? result_timeout : result_quit;
    if (const auto* const error = got.template as<error_msg_t>())
        return error->result;
    return got.template as<close_msg_t>() ? result_closed : result_success;
}

// Writes what the FIFO holds, or reads up to n bytes behind it, as far as the stream goes now.
result_t stream_write_from_fifo(stream_t& stream, byte_fifo_t& fifo);
result_t stream_read_into_fifo(stream_t& stream, byte_fifo_t& fifo, uint32_t n, uint32_t* count = nullptr);

} // namespace vorlix
