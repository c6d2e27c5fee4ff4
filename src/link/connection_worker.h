#pragma once

#include <cstdint>
#include <optional>

#include "actor/timer.h"
#include "base/bytes/fifo.h"
#include "link/connection.h"
#include "link/lines.h"

namespace vorlix {

// Does a connection's work on a fiber of its own, and stays a little longer than the connection, until all
// has left that was written.
//
// Each end moves what it sends, when it has a direct line, and independently of the other:
//
//   relay    ── marker ──────────────────────────────────→  after all data that went this way
//            ←───────────────────── acknowledgement ──      when the other end has a direct line, too
//   direct   ── data ────────────────────────────────────→
//
// In between, nothing is sent, so all bytes arrive in their order. Without an acknowledgement, the end stays
// with the relay.
class connection_worker_t final : public ref_object_t {
public:
    connection_worker_t(lines_t& lines, connection_t& owner);

    void connect(const endpoint_t& who, bool only_through_relay, const blob_t& token);
    void accept(uint32_t call);

    // For the connection, which says goodbye in its destructor.
    uint32_t write(std::span<const uint8_t> bytes);
    uint32_t read(std::span<uint8_t> buffer);
    void request_room();
    void tell_relay(uint16_t flags, uint16_t reason = 0); // as connection_flags_packet_t has them
    void let_go();

    const remote_t& remote() const { return remote_; }
    bool is_silent() const;

private:
    // Where data go: frames of this line with this tag.
    struct route_t {
        ref_ptr<packet_client_t> line = {};
        uint16_t tag = 0;

        explicit operator bool() const { return static_cast<bool>(line); }
    };
    enum class output_t { none, relay, moving, direct };

    void start(callable_t<result_t()> set_up);
    void run(const callable_t<result_t()>& set_up);
    void serve();

    result_t call_by_relay(const endpoint_t& who, bool only_through_relay, const blob_t& token);
    result_t call_directly(const endpoint_t& who);
    result_t call_own_computer(const connect_target_t& target);
    result_t answer(uint32_t number);
    result_t answer_by_relay(const lines_t::call_t& call);
    void observe(packet_client_t& line) const;
    result_t wait_for(packet_client_t& line) const;
    bool may_go_directly(const connect_target_t& target) const;
    void take_identity(const connect_target_t& target);
    // Both fail where the line has ended meanwhile.
    result_t begin_by_relay(const lines_t::peer_line_t& peer, uint16_t tag,
                            const array_t<address_entry_t>& addresses, uint16_t port);
    result_t begin_directly();
    void use_direct_line();

    void handle(const fiber::msg_t& message);
    void on_data(const packet_client_t::recv_msg_t& data);

    uint32_t send(std::span<const uint8_t> bytes);
    const route_t* output() const; // null while nothing can be sent
    void go_on();                  // there is room, perhaps
    void hold(const ref_ptr<packet_client_t>& line);
    void release();

    void beat();

    void on_direct_line();
    void on_marker();
    void acknowledge();
    void on_acknowledgement();
    void on_relay_lost(result_t result);
    void on_direct_lost(result_t result);
    void stay_with_relay();

    void end(result_t result);
    void tell_end();

    log_source_t log_{"connection"};
    lines_t& lines_;
    connection_t* owner_; // null once it is gone
    ref_ptr<fiber::fiber_t> fiber_;
    std::optional<receivers_t::entry_t> number_;
    remote_t remote_;

    ref_ptr<relay_route_t> relay_route_; // kept for as long as it is used
    route_t relay_, direct_;
    output_t output_ = output_t::none;
    bool has_marker_ = false; // what the other end sends now comes directly
    bool owes_acknowledgement_ = false;
    bool is_ended_directly_ = false; // by the other end, but some of its data are still under way
    result_t relay_result_;
    bool wants_room_ = false;
    bool has_heartbeat_ = false;

    byte_fifo_t input_{0};           // unread
    ref_ptr<packet_client_t> held_;  // the line that isn't read, because of that
    bool is_left_ = false;           // by the connection
    byte_fifo_t rest_{0};            // that it has left to send
    std::optional<result_t> result_; // since it has ended
    bool is_end_told_ = false;

    fiber::timer_t move_timer_{false}, reader_timer_{false}, rest_timer_{false}, heartbeat_{false};
};

} // namespace vorlix
