#include "net/packet_stream.h"

#include <utility>

#include "actor/call_queue.h"

namespace vorlix {

namespace {

FIBER_MSG(read_input_msg_t);
FIBER_MSG(write_send_buffer_msg_t);

constexpr uint32_t read_ahead = 64 << 10;

} // namespace

packet_stream_t::packet_stream_t(ref_ptr<stream_t> lower)
    : lower_(std::move(lower)),
      worker_(scheduler(), lower_.get(), [this](const fiber::msg_t& message) { handle(message); }) {
    lower_->request_writable();
}

packet_stream_t::~packet_stream_t() {
    if (line_.is_success())
        (void)stream_write_from_fifo(*lower_, output_);
}

result_t packet_stream_t::send(std::span<const uint8_t> packet) {
    if (packet.size() > max_size)
        return result_limit_exceeded;
    if (!line_.is_success())
        return line_;
    frame_write(output_, framing_t::u16, packet);
    is_writable_ = false;
    if (!std::exchange(is_write_posted_, true))
        worker_.post(make_ref<write_send_buffer_msg_t>());
    return result_success;
}

void packet_stream_t::request_writable() {
    writable_requested_ = !is_writable_;
    if (is_writable_)
        port_actor_t::send<writable_msg_t>();
}

void packet_stream_t::set_reading(bool on) {
    is_reading_ = on;
    request_read();
}

result_t packet_stream_t::receive(blob_t& packet, deadline_t deadline) {
    check_thread();
    is_requested_ = true;
    request_read();
    const auto wait = [&](deadline_t end) {
        return fiber::fiber_wait_for<packet_msg_t, close_msg_t, error_msg_t>(*this, end);
    };
    auto got = wait(has_ended_ ? 1 : deadline); // what came before the end is here already
    if (got.timed_out && !is_requested_)        // it has come at the last moment
        got = wait({});
    is_requested_ = false;

    if (const auto* const received = got.as<packet_msg_t>()) {
        packet = received->bytes;
        return result_success;
    }
    if (has_ended_)
        return line_;
    return got.timed_out ? result_timeout : result_quit;
}

void packet_stream_t::handle(const fiber::msg_t& message) {
    if (has_ended_)
        return;
    if (msg_cast<readable_msg_t>(message, *lower_) || msg_cast<read_input_msg_t>(message)) {
        result_t result = result_aborted; // unless an exception leaves it so
        fiber::call_guarded(log_, [&] { result = read(); });
        if (!result.is_success())
            end(result);
    } else if (msg_cast<writable_msg_t>(message, *lower_)) {
        is_writable_ = true;
        write();
    } else if (msg_cast<write_send_buffer_msg_t>(message)) {
        is_write_posted_ = false;
        write();
    } else if (const auto* const error = msg_cast<error_msg_t>(message, *lower_)) {
        break_line(error->result);
    } else if (msg_cast<close_msg_t>(message, *lower_)) {
        break_line(result_closed);
    } else {
        log_write_l5(log_, "a %s is of no use here", message.type_name());
    }
}

void packet_stream_t::write() {
    if (!line_.is_success())
        return;
    is_writable_ = is_writable_ && output_.is_empty(); // else the lower stream may still hold some of it
    if (const result_t result = stream_write_from_fifo(*lower_, output_); !result.is_success())
        return break_line(result);
    if (!is_writable_)
        lower_->request_writable();
    else if (std::exchange(writable_requested_, false))
        port_actor_t::send<writable_msg_t>();
}

// What came before can still be read, and only then the stream ends.
void packet_stream_t::break_line(result_t result) {
    if (line_.is_success())
        line_ = result;
    output_.consume(output_.size());
    is_writable_ = true;
    if (std::exchange(writable_requested_, false))
        port_actor_t::send<writable_msg_t>();
    request_read();
}

void packet_stream_t::request_read() {
    const bool is_wanted = is_reading_ || is_requested_;
    if (!input_.is_empty() ? is_wanted : !line_.is_success())
        worker_.post(make_ref<read_input_msg_t>());
    else if (input_.is_empty() && is_wanted)
        lower_->request_readable();
}

// Returns why the stream has ended.
result_t packet_stream_t::read() {
    if (input_.is_empty()) {
        const result_t result = stream_read_into_fifo(*lower_, input_, read_ahead);
        if (input_.is_empty() && !line_.is_success())
            return line_; // a broken line brings nothing more
        if (!result.is_success())
            return result;
    }
    while (!input_.is_empty() && (is_reading_ || is_requested_)) {
        input_.consume(reader_.add(input_.unread()));
        if (reader_.is_complete())
            port_actor_t::send<packet_msg_t>(reader_.take(), !std::exchange(is_requested_, false));
    }
    request_read();
    return result_success;
}

void packet_stream_t::end(result_t result) {
    has_ended_ = true;
    if (line_.is_success())
        line_ = result;
    if (line_ == result_closed)
        port_actor_t::send<close_msg_t>();
    else
        port_actor_t::send<error_msg_t>(line_);
}

} // namespace vorlix
