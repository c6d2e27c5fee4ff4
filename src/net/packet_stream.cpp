#include "net/packet_stream.h"

#include <algorithm>
#include <utility>

#include "actor/call_queue.h"
#include "actor/scheduler.h"

namespace vorlix {

namespace {

FIBER_MSG(read_input_msg_t);
FIBER_MSG(write_send_buffer_msg_t);

constexpr uint32_t read_ahead = 64 << 10;

} // namespace

packet_stream_t::packet_stream_t(ref_ptr<stream_t> lower, framing_t framing)
    : lower_(std::move(lower)), framing_(framing),
      // Not a child of the calling fiber: the stream may go to another one, and live longer than this.
      worker_(fiber::fiber_create(scheduler(), [this] { run(); })) {
    lower_->unbind_loop();
}

packet_stream_t::~packet_stream_t() {
    worker_->quit();
    stream_write_from_fifo(*lower_, output_);
}

void packet_stream_t::set_max_size(uint32_t bytes) {
    max_size_ = bytes;
    reader_.set_max_size(bytes);
}

result_t packet_stream_t::send(std::span<const uint8_t> packet) {
    if (packet.size() > std::min(max_size_, frame_limit(framing_)))
        return result_limit_exceeded;
    if (!end_.is_success())
        return end_;
    frame_write(output_, framing_, packet);
    is_writable_ = false;
    if (!std::exchange(is_write_posted_, true))
        worker_->post(make_ref<write_send_buffer_msg_t>());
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
    auto got = wait(end_.is_success() ? deadline : 1); // what came before the end is here already
    if (got.timed_out && !is_requested_)               // it has come at the last moment
        got = wait({});
    is_requested_ = false;

    if (!got.message && end_.is_success())
        return got.timed_out ? result_timeout : result_quit;
    if (const auto* const received = got.as<packet_msg_t>()) {
        packet = received->bytes;
        return result_success;
    }
    return end_;
}

void packet_stream_t::run() {
    result_t result = result_aborted; // unless an exception leaves it so
    fiber::call_guarded(log_, [&] { result = pump(); });
    end_ = result;
    if (result == result_closed)
        port_actor_t::send<close_msg_t>();
    else if (result != result_quit)
        port_actor_t::send<error_msg_t>(result);
}

// Returns why the stream has ended.
result_t packet_stream_t::pump() {
    lower_->bind_current_loop();
    lower_->request_writable();
    while (const auto message = fiber::fiber_receive()) {
        result_t result = result_success;
        if (msg_cast<readable_msg_t>(*message, *lower_) || msg_cast<read_input_msg_t>(*message)) {
            result = read();
        } else if (msg_cast<writable_msg_t>(*message, *lower_)) {
            is_writable_ = true;
            result = write();
            if (is_writable_ && std::exchange(writable_requested_, false))
                port_actor_t::send<writable_msg_t>();
        } else if (msg_cast<write_send_buffer_msg_t>(*message)) {
            is_write_posted_ = false;
            result = write();
        } else if (const auto* const error = msg_cast<error_msg_t>(*message, *lower_)) {
            result = end_of_lower(error->result);
        } else if (msg_cast<close_msg_t>(*message, *lower_)) {
            result = end_of_lower(result_closed);
        } else {
            log_write_l5(log_, "a %s is of no use here", message->type_name());
        }
        if (!result.is_success())
            return result;
    }
    return result_quit;
}

result_t packet_stream_t::write() {
    const result_t result = stream_write_from_fifo(*lower_, output_);
    is_writable_ = is_writable_ && output_.is_empty();
    if (!is_writable_)
        lower_->request_writable();
    return result;
}

void packet_stream_t::request_read() {
    if (!is_reading_ && !is_requested_)
        return;
    if (input_.is_empty() && lower_end_.is_success())
        lower_->request_readable();
    else
        worker_->post(make_ref<read_input_msg_t>());
}

result_t packet_stream_t::read() {
    if (input_.is_empty()) {
        if (!lower_end_.is_success())
            return lower_end_;
        if (const result_t result = stream_read_into_fifo(*lower_, input_, read_ahead); !result.is_success())
            return result;
    }
    while (!input_.is_empty() && (is_reading_ || is_requested_)) {
        input_.consume(reader_.add(input_.unread()));
        if (reader_.is_too_long())
            return result_limit_exceeded;
        if (reader_.is_complete())
            port_actor_t::send<packet_msg_t>(reader_.take(), !std::exchange(is_requested_, false));
    }
    request_read();
    return result_success;
}

// What came before it is still read.
result_t packet_stream_t::end_of_lower(result_t result) {
    lower_end_ = result;
    return input_.is_empty() ? result : result_success;
}

} // namespace vorlix
