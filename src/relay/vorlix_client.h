#pragma once

#include <array>
#include <deque>
#include <optional>
#include <vector>

#include "config/setting.h"
#include "relay/packet_client.h"
#include "relay/packets/all.h"
#include "relay/relay_connector.h"

namespace vorlix {

// This computer's line to the relay network, by which others find it. Once started, it connects and stays
// connected, with growing pauses between its attempts, and passes on what the relay sends unasked.
//
//   const auto client = make_ref<vorlix_client>(store, identity, receivers);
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
//   closed         has given up, with close_result(), and every request ends with that at once. There may be
//                  no relay network (result_relay_offline), or it doesn't want this computer back. Then it
//                  is asked again after an hour or so, and by wait_for_line().
//
// Who can't wait for long has the next try begin with wait_for_line(). reconnect() starts anew, and so does a
// new network, or a change of the settings that name relays, proxies and methods. Only other relays and
// another proxy end a connection that stands.
class vorlix_client final : public packet_client_t {
public:
    // For the observers of the status.
    FIBER_NOTICE(connect_state_changed_msg_t, (relay_status_t, state));
    // For whoever wants this class of notices: packet_cast<motd_packet_t>(message->packet).
    FIBER_NOTICE(notice_msg_t, (ref_ptr<packet_t>, packet));

    vorlix_client(config_store_t& store, ref_ptr<identity_t> identity, receivers_t& receivers);
    ~vorlix_client() override;

    void reconnect(); // at once, even while it is connected
    // While there is no connection, the calling fiber waits until it stands or has failed, and tries at once
    // if there is a pause. Failures are result_relay_offline, or why there will never be one.
    result_t wait_for_line(deadline_t deadline);
    // usual_pace, or quick_pace while somebody watches.
    const relay_pace_t& pace() const { return connector_.pace(); }
    void set_pace(const relay_pace_t& pace) { connector_.set_pace(pace); }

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

    // The time, in microseconds since 1970, as the relay network has it: what somebody else's clock must
    // agree with can't go by this computer's own, which may be wrong. That one counts only until the relay
    // has told the time once. The calling fiber waits for its answer, but not for long.
    uint64_t time_us();

    // What the relay network sends unasked: server_notification_packet_t, wol_wake_packet_t, motd_packet_t,
    // client_notification_packet_t, notification_query_response_t, telemetry_order_t and
    // account_reply_packet_t.
    template <class Notice>
    void subscribe(ref_ptr<fiber::fiber_t> fiber) {
        subscribe(Notice::packet_info.type, std::move(fiber));
    }
    void unsubscribe(const fiber::fiber_t& fiber); // from everything

    void report_machine(const machine_info_t& machine); // the relay hears of it when that is news

private:
    struct subscriber_t {
        ref_ptr<fiber::fiber_t> fiber;
        uint8_t type;
    };

    void subscribe(uint8_t type, ref_ptr<fiber::fiber_t> fiber);

    void run() override;
    void stay_connected();
    result_t find_relay(packet_line_t& line);
    result_t search(packet_line_t& line);
    bool wait_for_change();
    bool is_final(result_t result) const override { return relay_has_refused(result, farewell()); }

    result_t check_request(packet_t& request) override;
    bool on_message(const fiber::msg_t& message) override;
    bool on_packet(const ref_ptr<packet_t>& packet);
    void on_wake(const wake_packet_t& packet);
    void look_for_devices();

    void publish_status();
    void publish_greeting(const server_hello_packet_t& greeting);
    void publish_devices(const std::vector<device_id_t>& devices);
    void introduce(const ref_ptr<server_hello_packet_t>& greeting);
    void register_alias();
    void send_machine();

    config_store_t& store_;
    const ref_ptr<identity_t> identity_;

    // What the other processes of this installation learn.
    setting_t<uint32_t> relay_state_;
    setting_t<string_t> fatal_result_;
    setting_t<uint32_t> id_;
    setting_t<string_t> alias_;
    setting_t<string_t> network_id_;
    setting_t<uint64_t> newest_version_;
    setting_t<string_t> wake_devices_;

    setting_t<bool> can_wake_;
    setting_t<string_t> boot_relays_;
    setting_t<string_t> last_relay_;
    setting_t<string_t> known_relays_; // boot_relays_, when the last search began
    setting_t<string_t> network_hash_; // of what the relay has heard
    setting_t<string_t> machine_hash_;

    std::vector<ref_ptr<fiber::fiber_t>> status_observers_;
    std::vector<subscriber_t> subscribers_;
    relay_connector_t connector_;
    std::vector<endpoint_t> next_relays_; // where the relay has sent this computer
    bool is_early_ = false;               // a pause comes before the next attempt
    uint32_t moves_ = 0;                  // short connections, one after the other
    std::optional<machine_info_t> machine_;
    std::optional<uint64_t> start_us_; // of this computer, by the relay's time
    std::deque<wake_packet_t::entry_t> to_wake_;
    std::array<ref_ptr<fiber::fiber_t>, 4> wakers_; // so many at a time
};

} // namespace vorlix
