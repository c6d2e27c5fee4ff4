#include "net/framed_stream.h"

#include <algorithm>
#include <utility>

#include "base/text/format.h"
#include "net/socket_exception.h"

namespace vorlix {

namespace {

FIBER_MSG(next_turn_msg_t);

constexpr uint32_t read_cost = 64; // in bytes: about what a message takes, however short its packet is

} // namespace

void framed_stream_t::write_packet(std::span<const uint8_t> packet) {
    write_packet(static_cast<uint32_t>(std::min<size_t>(packet.size(), UINT32_MAX)),
                 [&](byte_fifo_t& output) { output.append(packet); });
}

void framed_stream_t::write_packet(uint32_t size, const callable_t<void(byte_fifo_t&)>& write) {
    if (size >= frame_limit(framing_))
        throw socket_exception_t(string_format("Maximum packet size exceeded (m%i, %u).", framing_, size));
    output_.reserve(size_t{size} + 5); // when that raises, no length is left behind
    frame_write_length(output_, framing_, size);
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

void framed_stream_t::set_framing(framing_t framing) {
    framing_ = framing;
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
    while (!is_closed_ && (reader_.has_begun() || (is_receiving_ && framing_ != framing_t::none))) {
        if (left == 0) {
            if (!turns_)
                turns_.emplace(scheduler(), nullptr, [this](const fiber::msg_t&) {
                    goes_on_ = false;
                    read_for_a_turn();
                });
            goes_on_ = true;
            return turns_->post(make_ref<next_turn_msg_t>());
        }
        if (!reader_.has_begun())
            reader_ = frame_reader_t(framing_, reader_.max_size());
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
