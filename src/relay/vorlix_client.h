#pragma once

#include <vector>

#include "config/setting.h"
#include "relay/packet_client.h"
#include "relay/packets/all.h"
#include "relay/relay_connector.h"

namespace vorlix {

// This computer's line to the relay network, by which others find it. Once started, it connects and stays
// connected, with growing pauses between its attempts, and sends what the relay tells to whoever wants it.
//
//   const auto client = make_ref<vorlix_client>(store, identity, receivers, found_proxies);
//   client->start();
//   connect_target_t target;
//   if (const result_t result = client->resolve(endpoint_t("alice@office"), target); result.is_success())
//       call(target);
//
// Everything else that the relay can be asked goes through request_wait(), and through post_request() for who
// doesn't wait. line().greeting is what the relay has said of this computer and of itself.
//
//   state()        it
//   initial        hasn't tried yet
//   connected      is online
//   disconnected   tries again by itself; requests wait for that
//   closed         has given up, with close_result(), and every request ends with that at once. There may be no
//                  relay network (result_relay_offline), or it doesn't want this computer back. reconnect()
//                  starts anew, and so does a change of the settings that name relays, proxies and methods.
class vorlix_client final : public packet_client_t {
public:
    // For the observers of the status.
    FIBER_NOTICE(connect_state_changed_msg_t, (relay_status_t, state));
    // For whoever wants this class of notices: packet_cast<motd_packet_t>(message->packet).
    FIBER_NOTICE(notice_msg_t, (ref_ptr<packet_t>, packet));

    vorlix_client(config_store_t& store, ref_ptr<identity_t> identity, receivers_t& receivers,
                  const proxy_search_t& found_proxies);
    ~vorlix_client() override;

    void reconnect();                 // at once, even while it is connected
    void set_short_timeouts(bool on); // while somebody watches

    // How far the connection is, for the user. The fiber gets it at once and after each change.
    const relay_status_t& status() const { return connector_.status(); }
    void add_status_observer(ref_ptr<fiber::fiber_t> fiber);
    void remove_status_observer(const fiber::fiber_t& fiber);

    // This computer. ID and alias are those of the last connection: 0 and empty before the first.
    const identity_t& identity() const { return *identity_; } // key, certificate, fingerprint
    uint32_t id() const { return id_.get(); }
    string_t alias() const { return alias_.get(); }

    // Whom an ID or an alias names, and where he is. Other endpoints are a result_invalid_address.
    result_t resolve(const endpoint_t& who, connect_target_t& target, const blob_t& token = {});

    // What the relay network sends unasked: server_notification_packet_t, wol_wake_packet_t, motd_packet_t,
    // client_notification_packet_t and notification_query_response_t.
    template <class Notice>
    void subscribe(ref_ptr<fiber::fiber_t> fiber) {
        subscribe(Notice::packet_info.type, std::move(fiber));
    }
    void unsubscribe(const fiber::fiber_t& fiber); // from everything

    void report_machine(const machine_info_t& machine); // is sent when it is news for the relay

private:
    void subscribe(uint8_t type, ref_ptr<fiber::fiber_t> fiber);
    void run() override;

    config_store_t& store_;
    const ref_ptr<identity_t> identity_;
    relay_connector_t connector_;
    setting_t<uint32_t> id_;
    setting_t<string_t> alias_;
};

} // namespace vorlix
