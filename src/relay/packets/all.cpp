/*
 * Fills a registry with the packet classes of the relay network, so that reading can make the
 * right class out of received bytes. Requests, responses and plain packets go into the same
 * registry, whichever end sends them. The calls differ only in the classes they name, and the
 * grouping has no effect on the result.
 */
#include "relay/packets/all.h"

namespace vorlix {

namespace {

// A fold over the comma operator: it makes one add call for each class in the list, from left to
// right. With an empty list it would do nothing.
template <class... T>
void add_all(prot_registry_t& records) {
    (records.add<T>(), ...);
}

} // namespace

void vorlix_channel_register_packets(prot_registry_t& records) {
    // A class missing from these lists could still be written, because writing does not ask the
    // registry, but its bytes would be turned down on receipt as of an unknown type.
    add_all<version_offer_packet_t, hello_packet_t, server_hello_packet_t, login_result_packet_t>(records);
    add_all<alias_request_t,
            alias_response_t,
            info_notice_packet_t,
            register_request_t,
            register_response_t,
            resolve_request_t,
            resolve_response_t,
            online_status_request_t,
            online_status_response_t>(records);
    add_all<punch_request_t,
            punch_response_t,
            punch_offer_t,
            punch_offer_response_t,
            bare_packet_t,
            word_packet_t,
            word_status_packet_t,
            connection_flags_packet_t,
            echo_packet_t,
            word_pair_packet_t>(records);
    add_all<client_info_packet_t, client_event_packet_t, state_report_request_t, state_report_response_t>(
        records);
    add_all<pair_request_t,
            pair_response_t,
            wake_packet_t,
            wake_request_t,
            wake_response_t,
            device_request_t,
            device_response_t,
            wol_wake_packet_t>(records);
    add_all<roster_request_t, roster_response_t>(records);
    add_all<network_request_t,
            network_response_t,
            peer_query_request_t,
            peer_query_response_t,
            tagged_value_request_t,
            tagged_value_response_t,
            record_list_request_t,
            record_list_response_t,
            u64_request_t,
            u64_response_t,
            setting_request_t,
            setting_response_t>(records);
    add_all<server_notification_packet_t,
            motd_packet_t,
            client_notification_packet_t,
            client_notification_response_t,
            notification_query_request_t,
            notification_query_response_t,
            account_request_t,
            account_response_t,
            telemetry_report_t,
            telemetry_order_t,
            account_request_packet_t,
            account_reply_packet_t>(records);
}

} // namespace vorlix
