#pragma once

#include <vector>

#include "base/containers/callable.h"
#include "config/store.h"
#include "net/proxy_search.h"
#include "net/proxy_settings.h"
#include "net/relay_status.h"
#include "relay/connection_method.h"
#include "relay/identity.h"
#include "relay/packet_client.h"

namespace vorlix {

// Finds a way to a relay: each relay by each method that the settings allow, one after the other, until one
// lets this computer in.
//
//   relay_connector_t connector(store, identity, found_proxies);
//   connector.prefer_method(client->status().current_method);
//   packet_line_t line;
//   result_t result = connector.connect({endpoint_t("relay.example.net:443")}, line);
//   if (result.is_success())
//       result = serve(std::move(line));
//
// All its waits end with the calling fiber.
class relay_connector_t {
public:
    // The call comes after each change of the status.
    relay_connector_t(const config_store_t& store, ref_ptr<identity_t> identity,
                      const proxy_search_t& found_proxies, callable_t<void()> on_change = {});

    void set_main(bool on) { is_main_ = on; } // by this line others find the computer
    void set_short_timeouts(bool on) { has_short_timeouts_ = on; }
    void prefer_method(string_t name) { preferred_ = std::move(name); }

    // Tries everything once. The line belongs to the calling fiber. A relay that refuses may name others,
    // which are tried instead. Its refusal is the result, and farewell() tells the rest.
    result_t connect(std::vector<endpoint_t> relays, packet_line_t& line);

    const relay_status_t& status() const { return status_; }
    const endpoint_t& relay() const { return relay_; }                              // that has let it in
    const ref_ptr<login_result_packet_t>& farewell() const { return farewell_; }    // of the last refusal

private:
    const config_store_t& store_;
    const ref_ptr<identity_t> identity_;
    const proxy_search_t& found_proxies_;
    const callable_t<void()> on_change_;
    bool is_main_ = false;
    bool has_short_timeouts_ = false;
    string_t preferred_;

    relay_status_t status_;
    endpoint_t relay_;
    ref_ptr<login_result_packet_t> farewell_;
};

} // namespace vorlix
