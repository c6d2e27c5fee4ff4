#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/containers/callable.h"
#include "base/errors/log.h"
#include "net/stream.h"
#include "net/stream_worker.h"

namespace vorlix {

// The base of a stream that lies over another one, its lower stream: TLS, or the tunnel through a proxy.
//
//   owner's fiber        the negotiation; then read(), write(), request_...()    ^ this stream's notices
//   worker               handle(), with the lower stream's notices               |
//
// As it is, all bytes and notices pass through. So a tunnel only adds its negotiation:
//
//   result_t connect(const string_t& host, uint16_t port, deadline_t deadline) {
//       return negotiate([&] { return open_tunnel(host, port, deadline); });
//   }
//
// where open_tunnel() uses stream_write_all(), stream_read_exact() and reconnect() on lower(). A stream that
// changes the bytes overrides read(), write(), the requests, layer() and handle().
class layered_stream_t : public stream_t {
public:
    // Once, before all else. From now on the lower stream reports to this one.
    void set_base(ref_ptr<stream_t> lower);

    result_t read(std::span<uint8_t> buffer, uint32_t& count) override { return lower_->read(buffer, count); }
    result_t write(std::span<const uint8_t> bytes, uint32_t& count) override {
        return lower_->write(bytes, count);
    }
    void request_readable() override { lower_->request_readable(); }
    void request_writable() override { lower_->request_writable(); }

    stream_t& base() override { return lower_->base(); }
    stream_t* layer(uint32_t n) override { return lower_->layer(n); } // a tunnel doesn't count as a layer

protected:
    // Does the work on the calling fiber, to which the lower stream reports meanwhile. Returns its result, or
    // result_aborted when it raises. After a failure the stream is of no more use.
    result_t negotiate(const callable_t<result_t()>& work);

    // The lower stream's notices. The owner receives a failure as an error_msg_t. It never waits.
    virtual result_t handle(const fiber::msg_t& message);

    stream_t& lower() const { return *lower_; }

    log_source_t log_{"stream"};

private:
    void start_worker();

    ref_ptr<stream_t> lower_;
    std::optional<stream_worker_t> worker_;
};

} // namespace vorlix
