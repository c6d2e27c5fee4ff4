#pragma once

#include <cstdint>
#include <vector>

#include "actor/fiber.h"
#include "base/net/address.h"
#include "net/packet_stream.h"
#include "relay/identity.h"
#include "relay/packets/connections.h"

namespace vorlix {

// Two computers that know each other's addresses and certificates look for a line between them. Both try all
// that they know at once, and listen. One end chooses the line: it says so on it, by a bare_packet_t. The one
// with the greater fingerprint waits for that, so they agree, even when both have called each other.
//
//   a line comes from                                            TLS server, who also offers the versions
//   a call to a listener                                         who was called
//   the port of one's relay line, to that of the other's         who has the greater fingerprint
//
// For the latter, each end's router lets the other's packets in because its own went out to there before.
class race_t final : public ref_object_t, public fiber::sender_t {
public:
    enum : uint8_t { listener_address = 1, punched_address = 2 }; // the kinds of an address_entry_t

    race_t(ref_ptr<tls_credentials_t> credentials, const blob_t& own_fingerprint, blob_t fingerprint,
           dispatcher_t& helper); // for open_line()

    const blob_t& fingerprint() const { return fingerprint_; } // which the line has to show
    bool waits() const { return waits_; }                      // for the other end's choice

    // On the fiber that gets the line. Ends without one five seconds after the last attempt.
    result_t run(ref_ptr<packet_stream_t>& winner);

    bool is_over() const { return is_over_; } // and takes nothing more

    // At any time. Calls to punched ports leave from the given one. What a stranger lists isn't all tried.
    void add_addresses(const array_t<address_entry_t>& addresses, uint16_t own_port);
    void add_incoming(ref_ptr<packet_stream_t> stream); // with this fingerprint

    // Whether somebody who comes in on a punched port may be the other end.
    bool expects(const ip_address_t& address, uint16_t port) const;
    bool expects(const ip_address_t& address) const;

private:
    FIBER_NOTICE(news_msg_t);
    FIBER_NOTICE(select_msg_t, (ref_ptr<packet_stream_t>, stream));

    uint32_t start_attempts();
    void try_listener(ipv4_t address, uint16_t port);
    void try_punched(ipv4_t address, uint16_t port, uint16_t own_port);
    void check(const ref_ptr<packet_stream_t>& stream); // unbound

    log_source_t log_{"race"};
    const ref_ptr<tls_credentials_t> credentials_;
    const blob_t fingerprint_;
    dispatcher_t& helper_;
    const bool waits_;

    struct attempt_t {
        address_entry_t address;
        uint16_t own_port;
    };
    ref_ptr<fiber::fiber_t> fiber_; // while it runs
    bool is_over_ = false;
    std::vector<attempt_t> attempts_;
    size_t started_ = 0; // of them
    std::vector<ref_ptr<packet_stream_t>> incoming_;
};

} // namespace vorlix
