#pragma once

#include <utility>
#include <vector>

#include "base/containers/callable.h"
#include "config/store.h"
#include "net/proxy_settings.h"
#include "net/relay_status.h"
#include "relay/connection_method.h"
#include "relay/identity.h"
#include "relay/packet_client.h"
#include "relay/relay_pace.h"

namespace vorlix {

// Finds a way to a relay: each relay by each method that the settings allow, one after the other, until one
// lets this computer in.
//
//   relay_connector_t connector(store, identity);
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
                      callable_t<void()> on_change = {});

    void set_main(bool on) { is_main_ = on; } // by this line others find the computer
    void prefer_method(string_t name) { preferred_ = std::move(name); } // one that has worked
    const relay_pace_t& pace() const { return pace_; }
    void set_pace(const relay_pace_t& pace); // also ends a pause that is longer now

    void begin(); // a new search: the status forgets the last one
    // Tries everything once. The line belongs to the calling fiber. A relay that refuses may name others,
    // which are tried instead. Without a line the result is the last failure that tells something.
    result_t connect(std::vector<endpoint_t> relays, packet_line_t& line);
    // Waits before another try, longer each time until they are reset. False when the fiber is to end.
    [[nodiscard]] bool pause();
    void end_pause() { is_pause_over_ = true; } // soon
    void reset_pauses();
    void end(result_t result, relay_state_t state); // no more tries for now, or the line is gone
    // Whether the settings name another proxy than at the last try, or none any more.
    bool has_other_proxy() const;

    const relay_status_t& status() const { return status_; }
    const endpoint_t& relay() const { return relay_; }                           // that has let it in
    const ref_ptr<login_result_packet_t>& farewell() const { return farewell_; } // of the last refusal

private:
    result_t try_all(const std::vector<endpoint_t>& relays, packet_line_t& line);
    result_t attempt(const connection_method_t& method, const endpoint_t& relay, packet_line_t& line);
    result_t reach_relay(const connection_method_t& method, const endpoint_t& relay, deadline_t deadline,
                         ref_ptr<stream_t>& stream);
    result_t reach_through_proxy(const connection_method_t& method, const endpoint_t& relay,
                                 deadline_t deadline, ref_ptr<stream_t>& stream);
    result_t greet(const connection_method_t& method, ref_ptr<stream_t> stream, deadline_t deadline,
                   packet_line_t& line);
    void load_settings();
    void changed() const;

    log_source_t log_{"relay_connector"};
    const config_store_t& store_;
    const ref_ptr<identity_t> identity_;
    const callable_t<void()> on_change_;
    bool is_main_ = false;
    string_t preferred_;

    relay_pace_t pace_ = usual_pace;
    uint32_t pause_ms_ = pace_.pause.first_ms; // the next ones
    uint32_t attempt_ms_ = pace_.attempt.first_ms;
    bool is_first_pause_ = true;
    bool is_pause_over_ = false;

    std::vector<connection_method_t> methods_;
    proxy_settings_t proxies_;
    ref_ptr<tls_credentials_t> credentials_;

    relay_status_t status_;
    endpoint_t relay_;
    ref_ptr<login_result_packet_t> farewell_;
};

// Whether a relay doesn't want this computer back, by the result of a connection and the packet that ended
// it.
bool relay_has_refused(result_t result, const ref_ptr<login_result_packet_t>& farewell);

} // namespace vorlix
