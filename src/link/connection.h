#pragma once

#include <cstdint>

#include "net/endpoint.h"
#include "net/framed_stream.h"

namespace vorlix {

class connection_worker_t;
class vorlix_node;

// The other computer of a session, and the way to it.
struct remote_t {
    enum class way_t : uint8_t { none, relay = 1, direct = 2 };

    way_t way = way_t::none;
    string_t cipher;      // of this computer's line: to the relay, or to the other computer
    blob_t fingerprint;   // of the other's certificate. The relay names it, and a direct line has to show it
    endpoint_t address;   // of the other computer: IPv4 with a port, when it is known
    bool is_near = false; // there is a direct line within one local network

    // Only the relay's word: 0 and empty when the session hasn't begun through it, whatever the other claims.
    uint32_t id = 0;
    string_t alias;
    bool is_scam = false;
    uint64_t session_number = 0;
};

// The connection of a session between two computers. It begins through the relay, or directly where an
// address is called, and moves from the relay to a direct line as soon as there is one. No byte gets lost by
// that.
//
//   const auto connection = make_ref<connection_t>(node);
//   connection->set_receiving(true);
//   connection->connect(endpoint_t("123456789"));
//   const auto got = fiber_wait_for<connect_msg_t, framed_stream_t::close_msg_t>(*connection);
//   if (const auto* const end = got.as<framed_stream_t::close_msg_t>())
//       return end->result;
//
// framed_stream_t has the rest: packets both ways, and how to hold a sender back. What was written before it
// is connected leaves then. Others may share its line, so a connection with 1 MiB unread for ten seconds
// ends.
class connection_t final : public framed_stream_t {
public:
    FIBER_NOTICE(reroute_msg_t); // it has moved: remote() tells something new

    explicit connection_t(vorlix_node& node);
    // Doesn't wait. What was written still leaves, for five seconds at most, and then the other end is told.
    ~connection_t() override;

    // One of the two, once. Either leads to a connect_msg_t, or to a close_msg_t that tells why not:
    //
    //   result_relay_offline             there is no relay network, for an ID or an alias, or no line to it
    //                                    within 15 seconds
    //   what is_obstacle()               there is none, for a reason that somebody here can mend
    //   result_client_offline            the other computer isn't there, or result_client_offline_wakeable
    //
    // The token is that of the signed-in account.
    void connect(const endpoint_t& who, bool only_through_relay = false, const blob_t& token = {});
    void accept(uint32_t call); // the number of a vorlix_node::call_msg_t

    // Tells the relay that this computer, which was called, lets nobody in, and why. The session ends by its
    // own records.
    enum class refusal_t : uint16_t { locked_out = 3, no_login = 4, rejected = 6, not_listed = 7 };
    void report_refusal(refusal_t reason);

    const remote_t& remote() const; // complete with the connect_msg_t; its ID also when the other is offline
    // Nothing gets through, for a second or longer. It may go on as before: one that is gone ends the
    // connection. Through the relay, only the way to that is known.
    bool is_silent() const;

private:
    uint32_t raw_write(std::span<const uint8_t> bytes) override;
    uint32_t raw_read(std::span<uint8_t> buffer) override;
    void raw_request_send() override;

    friend class connection_worker_t;
    const ref_ptr<connection_worker_t> worker_;
};

} // namespace vorlix
