/*
 * Builds the waiting calls from the stream's calls that never wait: one loop moves bytes, asks for
 * a notice and waits for it, in either direction. The FIFO functions make a single attempt
 * instead.
 */
#include "net/stream.h"

#include <utility>

namespace vorlix {

namespace {

// Offers the rest again and again, and waits for the notice whenever not all of it was taken.
template <class Notice, class Bytes, class Move, class Request>
result_t move_all(stream_t& stream, Bytes rest, deadline_t deadline, Move move, Request request) {
    stream.check_thread();
    while (!rest.empty()) {
        uint32_t count = 0;
        // Success with a count of 0 is normal: the rest stays as it is, and the loop waits.
        if (const result_t result = (stream.*move)(rest, count); !result.is_success())
            return result;
        rest = rest.subspan(count);
        // Asking after the last byte would leave a notice behind that nobody here takes.
        if (rest.empty())
            break;
        (stream.*request)();
        if (const result_t result = stream_wait_for<Notice>(stream, deadline); !result.is_success())
            return result;
    }
    return result_success;
}

} // namespace

result_t stream_t::reconnect(deadline_t) {
    return result_not_implemented;
}

result_t stream_write_all(stream_t& stream, std::span<const uint8_t> bytes, deadline_t deadline) {
    return move_all<writable_msg_t>(stream, bytes, deadline, &stream_t::write, &stream_t::request_writable);
}

result_t stream_read_exact(stream_t& stream, std::span<uint8_t> buffer, deadline_t deadline) {
    return move_all<readable_msg_t>(stream, buffer, deadline, &stream_t::read, &stream_t::request_readable);
}

result_t stream_write_from_fifo(stream_t& stream, byte_fifo_t& fifo) {
    uint32_t count = 0;
    const result_t result = stream.write(fifo.unread(), count);
    // Whatever wasn't taken stays in the FIFO for the next attempt.
    fifo.consume(count);
    return result;
}

result_t stream_read_into_fifo(stream_t& stream, byte_fifo_t& fifo, uint32_t n, uint32_t* count) {
    uint32_t received = 0;
    // Room for n bytes is reserved first, but only those received become part of the FIFO.
    const result_t result = stream.read({fifo.reserve(n), n}, received);
    fifo.commit(received);
    if (count)
        *count = received;
    return result;
}

} // namespace vorlix
