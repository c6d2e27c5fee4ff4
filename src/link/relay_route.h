#pragma once

#include <memory>

#include "link/listener.h"
#include "relay/packet_client.h"
#include "relay/packets/connections.h"

namespace vorlix {

class lines_t;

// How sessions go through a relay: over this computer's own line to it, or over another relay's, where the
// other computer is.
class relay_route_t final : public ref_object_t, private packet_client_t::user_t {
public:
    // Behind a proxy, others see the proxy's address.
    relay_route_t(lines_t& lines, ref_ptr<packet_client_t> client, callable_t<bool()> is_proxied);
    ~relay_route_t() override;

    const ref_ptr<packet_client_t>& client() const { return client_; }

    // With wants_direct, both ends tell their addresses.
    result_t call(uint32_t id, uint16_t own_number, bool wants_direct, const blob_t& token,
                  ref_ptr<punch_response_t>& answer);
    void answer(const punch_offer_t& call, result_t result, uint16_t own_number = 0,
                bool wants_direct = false);

    // The port of this line, where computers can get in that its router lets through because of it. 0 where
    // that isn't possible.
    uint16_t punched_port();
    void close_port_unless(bool is_needed); // nor when that line has ended

private:
    bool on_message(const fiber::msg_t& message) override;
    void before_request(packet_t& request) override;
    array_t<address_entry_t> own_addresses() const;

    lines_t& lines_;
    const ref_ptr<packet_client_t> client_;
    const callable_t<bool()> is_proxied_;
    uint16_t port_ = 0;
    std::unique_ptr<listener_t> listener_; // at that port
};

} // namespace vorlix
