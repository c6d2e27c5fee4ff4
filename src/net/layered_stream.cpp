#include "net/layered_stream.h"

#include <exception>
#include <utility>

namespace vorlix {

void layered_stream_t::set_base(ref_ptr<stream_t> lower) {
    lower_ = std::move(lower);
    start_worker();
}

void layered_stream_t::start_worker() {
    worker_.emplace(scheduler(), lower_.get(), [this](const fiber::msg_t& message) {
        if (const result_t result = handle(message); !result.is_success())
            send<error_msg_t>(result);
    });
}

result_t layered_stream_t::negotiate(const callable_t<result_t()>& work) {
    check_thread();
    worker_.reset();
    lower_->bind_current_loop();
    result_t result = result_aborted;
    try {
        result = work();
    } catch (const fiber::quit_exception_t&) {
        throw;
    } catch (const std::exception& error) {
        log_write_l4(log_, "the negotiation ends with an exception: %s", error.what());
    }
    start_worker();
    return result;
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

} // namespace vorlix
