#pragma once

#include <cstdint>
#include <span>

#include "actor/fiber.h"
#include "base/containers/callable.h"
#include "base/errors/log.h"
#include "net/stream.h"

namespace vorlix {

// The base of a stream that lies over another one, its lower stream: TLS, or the tunnel through a proxy.
//
//   owner's fiber        read(), write(), request_...()          ^ this stream's notices
//   worker's fiber       the negotiation, then handle()          | the lower stream's notices
//
// As it is, all bytes and notices pass through. So a tunnel only adds its negotiation:
//
//   result_t connect(const string_t& host, uint16_t port, deadline_t deadline) {
//       return negotiate([this, host, port] { return open_tunnel(host, port); }, deadline);
//   }
//
// where open_tunnel() uses stream_write_all(), stream_read_exact() and reconnect() on lower(). A stream that
// changes the bytes overrides read(), write(), the requests, layer() and handle().
class layered_stream_t : public stream_t {
public:
    ~layered_stream_t() override { end_worker(); }

    // Once, before all else, from the fiber that owns both. From now on the lower stream reports to this one.
    void set_base(ref_ptr<stream_t> lower);

    result_t read(std::span<uint8_t> buffer, uint32_t& count) override;
    result_t write(std::span<const uint8_t> bytes, uint32_t& count) override;
    void request_readable() override { lower_->request_readable(); }
    void request_writable() override { lower_->request_writable(); }
    uint64_t bytes_received() const override { return received_; } // without those of the negotiation
    uint64_t bytes_sent() const override { return sent_; }

    stream_t& base() override { return lower_->base(); }
    stream_t* layer(uint32_t n) override { return lower_->layer(n); } // a tunnel doesn't count as a layer

protected:
    // Runs on the worker's fiber, while the calling one waits for the result. After a failure, a time-out
    // among them, the stream is of no more use. The work may still go on then, so it owns what it needs, or
    // finds it in the stream.
    result_t negotiate(callable_t<result_t()> work, deadline_t deadline);

    // On the worker's fiber: the lower stream's notices, and what the stream itself posts to worker(). The
    // owner receives a failure as an error_msg_t.
    virtual result_t handle(const fiber::msg_t& message);

    // The first step in the destructor of a class whose members the worker uses.
    void end_worker();

    stream_t& lower() const { return *lower_; }
    fiber::fiber_t& worker() const { return *worker_; }

    log_source_t log_{"stream"};
    uint64_t received_ = 0;
    uint64_t sent_ = 0;

private:
    void run();

    ref_ptr<stream_t> lower_;
    ref_ptr<fiber::fiber_t> worker_;
};

} // namespace vorlix
