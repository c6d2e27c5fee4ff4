#include "net/layered_stream.h"

#include <utility>

#include "actor/call_queue.h"
#include "actor/scheduler.h"

namespace vorlix {

namespace {

FIBER_MSG(negotiate_msg_t, (callable_t<result_t()>, work));

} // namespace

void layered_stream_t::set_base(ref_ptr<stream_t> lower) {
    lower->unbind_loop();
    lower_ = std::move(lower);
    // Not a child of the calling fiber: the stream may go to another one, and live longer than this.
    worker_ = fiber::fiber_create(scheduler(), [this] { run(); });
}

void layered_stream_t::end_worker() {
    if (worker_)
        worker_->quit();
    worker_ = nullptr;
}

void layered_stream_t::run() {
    lower_->bind_current_loop();
    while (const auto message = fiber::fiber_receive()) {
        result_t result = result_aborted; // unless an exception leaves it so
        fiber::call_guarded(log_, [&] {
            const auto* const negotiation = msg_cast<negotiate_msg_t>(*message);
            result = negotiation ? negotiation->work() : handle(*message);
            if (negotiation && result.is_success())
                send<connect_msg_t>();
        });
        if (!result.is_success())
            send<error_msg_t>(result);
    }
}

result_t layered_stream_t::negotiate(callable_t<result_t()> work, deadline_t deadline) {
    check_thread();
    worker_->post(make_ref<negotiate_msg_t>(std::move(work)));
    return stream_wait_for<connect_msg_t>(*this, deadline);
}

result_t layered_stream_t::handle(const fiber::msg_t& message) {
    if (msg_cast<readable_msg_t>(message, *lower_))
        send<readable_msg_t>();
    else if (msg_cast<writable_msg_t>(message, *lower_))
        send<writable_msg_t>();
    else if (msg_cast<close_msg_t>(message, *lower_))
        send<close_msg_t>();
    else if (const auto* const error = msg_cast<error_msg_t>(message, *lower_))
        return error->result;
    return result_success;
}

result_t layered_stream_t::read(std::span<uint8_t> buffer, uint32_t& count) {
    const result_t result = lower_->read(buffer, count);
    received_ += count;
    return result;
}

result_t layered_stream_t::write(std::span<const uint8_t> bytes, uint32_t& count) {
    const result_t result = lower_->write(bytes, count);
    sent_ += count;
    return result;
}

} // namespace vorlix
