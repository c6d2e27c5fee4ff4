#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/blob.h"
#include "base/bytes/fifo.h"
#include "base/errors/log.h"
#include "net/framing.h"
#include "net/stream.h"
#include "net/stream_worker.h"

namespace vorlix {

// Whole packets over a stream, as all connections of the relay network and between nodes carry them. A worker
// moves the bytes, so the owner only receives notices:
//
//   packet_msg_t                  a packet
//   writable_msg_t                all that was sent is on its way, or the line is broken, as the next send()
//                                 tells: the answer to request_writable()
//   close_msg_t or error_msg_t    the end, once, and the last packet before it
//
// Even of a broken line, all that has come is given first. So who doesn't read hears of the end when he does.
class packet_stream_t final : public ref_object_t, public fiber::port_actor_t {
public:
    // From the fiber that owns the lower stream, which from now on reports to this one.
    explicit packet_stream_t(ref_ptr<stream_t> lower);
    ~packet_stream_t() override; // what the lower stream takes at once still leaves

    static constexpr uint32_t max_size = UINT16_MAX; // a longer packet gives result_limit_exceeded
    result_t send(std::span<const uint8_t> packet);
    void request_writable();
    uint32_t pending_output() const { return output_.size(); }

    result_t receive(blob_t& packet, deadline_t deadline = {}); // the next one
    void set_reading(bool on);                                  // all that come, unasked

    stream_t& base() const { return lower_->base(); }
    stream_t* layer(uint32_t n) const { return lower_->layer(n); }

private:
    void handle(const fiber::msg_t& message);
    void write();
    void break_line(result_t result);
    void request_read();
    result_t read();
    void end(result_t result);

    log_source_t log_{"packets"};
    const ref_ptr<stream_t> lower_;
    frame_reader_t reader_{framing_t::u16};
    byte_fifo_t input_; // read already, but for later packets
    byte_fifo_t output_;

    bool is_reading_ = false;
    bool is_requested_ = false; // by receive()
    bool is_writable_ = false;  // the lower stream has taken everything, and goes on
    bool writable_requested_ = false;
    bool is_write_posted_ = false;
    result_t line_ = result_success; // or why nothing can be sent any more
    bool has_ended_ = false;         // the owner knows
    const stream_worker_t worker_;
};

} // namespace vorlix
