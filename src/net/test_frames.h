#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "actor/scheduler.h"
#include "base/bytes/fifo.h"
#include "net/framed_stream.h"
#include "net/stream.h"

namespace vorlix {

// A framed stream straight over a stream, for tests and benchmarks.
class stream_frames_t final : public framed_stream_t {
public:
    explicit stream_frames_t(ref_ptr<stream_t> lower)
        : lower_(std::move(lower)),
          worker_(scheduler(), lower_.get(), [this](const fiber::msg_t& message) { handle(message); }) {
        lower_->request_readable();
    }

private:
    uint32_t raw_write(std::span<const uint8_t> bytes) override {
        uint32_t count = 0;
        check(lower_->write(bytes, count));
        if (count < bytes.size())
            lower_->request_writable();
        return count;
    }
    // The lower stream is only read when this has nothing left: that is how the sender is slowed.
    uint32_t raw_read(std::span<uint8_t> buffer) override {
        if (input_.is_empty()) {
            const result_t result = stream_read_into_fifo(*lower_, input_, 65536);
            if (input_.is_empty())
                result.is_success() ? lower_->request_readable() : check(result);
        }
        const auto count = std::min(static_cast<uint32_t>(buffer.size()), input_.size());
        std::copy_n(input_.unread().begin(), count, buffer.begin());
        input_.consume(count);
        return count;
    }
    void raw_request_send() override { lower_->request_writable(); }

    void check(result_t result) {
        if (!result.is_success())
            post_close(result);
    }
    void handle(const fiber::msg_t& message) {
        if (msg_cast<readable_msg_t>(message, *lower_)) {
            pump();
        } else if (msg_cast<writable_msg_t>(message, *lower_)) {
            flush();
            if (pending_output() == 0)
                post_send_ntf();
        } else if (const auto* const error = msg_cast<error_msg_t>(message, *lower_)) {
            post_close(error->result);
        }
    }

    const ref_ptr<stream_t> lower_;
    byte_fifo_t input_;
    const stream_worker_t worker_;
};

} // namespace vorlix
