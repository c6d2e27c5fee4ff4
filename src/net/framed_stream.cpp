#include "net/framed_stream.h"

#include <algorithm>
#include <utility>

#include "base/bytes/writer.h"

namespace vorlix {

namespace {

FIBER_MSG(next_turn_msg_t);

constexpr uint32_t read_cost = 64; // in bytes: about what a message takes, however short its packet is

} // namespace

void framed_stream_t::write_packet(std::span<const uint8_t> packet) {
    write_packet(static_cast<uint32_t>(packet.size()), [&](byte_fifo_t& output) { output.append(packet); });
}

void framed_stream_t::write_packet(uint32_t size, const callable_t<void(byte_fifo_t&)>& write) {
    output_.reserve(size_t{size} + 5); // when that raises, no length is left behind
    byte_writer_be_t(output_).write_varint32(size);
    write(output_);
    flush();
}

void framed_stream_t::flush() {
    if (!output_.is_empty())
        output_.consume(raw_write(output_.unread()));
}

void framed_stream_t::request_send() {
    if (!std::exchange(send_requested_, true))
        raw_request_send();
}

void framed_stream_t::post_send_ntf() {
    if (std::exchange(send_requested_, false))
        send<send_ntf_msg_t>();
}

void framed_stream_t::set_receiving(bool on) {
    is_receiving_ = on;
    if (on)
        pump();
}

void framed_stream_t::post_close(result_t result) {
    if (!std::exchange(is_closed_, true))
        send<close_msg_t>(result);
}

void framed_stream_t::pump() {
    if (!goes_on_)
        read_for_a_turn();
}

// A packet that has begun is also finished when no other is wanted. Over a fast way there is always more: the
// owner, and all other fibers, would wait for ever while its packets fill the memory.
void framed_stream_t::read_for_a_turn() {
    uint32_t left = bytes_per_turn;
    while (!is_closed_ && (reader_.has_begun() || is_receiving_)) {
        if (left == 0) {
            if (!turns_)
                turns_.emplace(scheduler(), nullptr, [this](const fiber::msg_t&) {
                    goes_on_ = false;
                    read_for_a_turn();
                });
            goes_on_ = true;
            return turns_->post(make_ref<next_turn_msg_t>());
        }
        const uint32_t count = raw_read(reader_.room());
        reader_.add(count);
        left -= std::min(left, count + read_cost);
        if (reader_.is_too_long())
            post_close(result_protocol_error);
        else if (reader_.is_complete())
            send<data_msg_t>(reader_.take());
        else if (count == 0)
            break;
    }
}

} // namespace vorlix
