#include "ui/main/end_reasons.h"

#include <algorithm>
#include <cerrno>
#include <iterator>

namespace app {

namespace {

constexpr result_t posix(int error) {
    return {result_category_t::posix, static_cast<uint32_t>(error)};
}
constexpr result_t unknown_host{result_category_t::resolver, 1};

constexpr end_reason_t reasons[] = {
    {result_invalid_address, "invalid_addr", "warning"},
    {result_closed, "socket_closed", "monitor_unplugged", true},
    {result_timeout, "socket_timeout", "monitor_unplugged", true},
    {result_relay_offline, "not_connected", "monitor_unplugged", true},
    {result_wrong_clock, "wrong_clock", "warning", true},
    {result_untrusted, "untrusted", "warning", true},
    {result_proxy_login_required, "proxy_login", "warning", true},
    {result_client_offline, "client_offline", "monitor_unplugged", true},
    {result_client_offline_wakeable, "client_offline", "monitor_unplugged", true},
    {result_wol_no_device, "wol_no_device", "warning"},
    {result_wol_not_supported, "wol_not_supported", "warning"},
    {result_outgoing_limit_reached, "outgoing_limit_reached", "warning"},
    {vorlix_invalid_ver, "outdated_ver", "warning"},
    {vorlix_closed_api, "admin_close", "monitor_unplugged"},
    {tramix_auth_failed, "auth_failed", "warning"},
    {tramix_user_close, "user_close", "monitor_check"},
    {tramix_rejected, "rejected", "monitor_unplugged"},
    {tramix_auto_disconnect, "auto_disconnect", "monitor_unplugged", true},
    {tramix_logon_disabled, "logon_disabled", "monitor_unplugged"},
    {tramix_no_logon_frontend, "no_logon_frontend", "monitor_unplugged"},
    {tramix_retry_limit_reached, "retry_limit_reached", "warning"},
    {display_server_not_supported, "err_display_server_not_supported", "warning"},
    {tramix_vpn_not_supported, "err_vpn_not_supported", "warning"},
    {tramix_no_capture_permissions, "no_capture_permissions", "warning"},
    {tramix_vpn_already_in_use, "err_vpn_already_in_use", "warning"},
    {tramix_two_factor_auth_failed, "two_factor_auth_failed", "warning", true},
    {tramix_incoming_limit_reached, "incoming_limit_reached", "warning"},
    {tramix_user_busy, "user_busy", "hourglass", true},
    {playback_file_not_found, "recording_not_found", "warning"},
    {playback_file_damaged, "recording_damaged", "warning"},
    {playback_file_invalid, "recording_invalid", "warning"},
};
constexpr end_reason_t any_other{{}, nullptr, "monitor_unplugged"};
constexpr end_reason_t no_service{tramix_ipc_error, "no_service", "monitor_unplugged", true};
constexpr end_reason_t no_relay{result_relay_offline, "no_relay", "monitor_unplugged"};

// What the network and its libraries say, in the words above.
struct synonym_t {
    result_t result;
    result_t reads_like;
};
constexpr synonym_t synonyms[] = {
    {vorlix_invalid_cid, result_invalid_address},
    {vorlix_invalid_alias, result_invalid_address},
    {vorlix_no_dns_entry, result_invalid_address},
    {unknown_host, result_invalid_address},
    {result_proxy_login_failed, result_proxy_login_required},
    {vorlix_client_offline, result_client_offline},
    {posix(ECONNREFUSED), result_client_offline},
    {posix(EHOSTUNREACH), result_client_offline},
    {posix(ENETUNREACH), result_client_offline},
    {posix(ETIMEDOUT), result_timeout},
    {posix(EPIPE), result_closed},
    {posix(ECONNRESET), result_closed},
    {vorlix_network_error, result_closed}, // the other computer has lost its line to the relay
    {vorlix_relay_full, result_closed},    // this one is sent to another relay
    {vorlix_closed, result_closed},
    {vorlix_keepalive_timeout, result_timeout},
    {result_reconnect, result_closed}, // its settings for the network have changed
    {tramix_quit, result_closed},
    {tramix_ipc_error, result_closed},
    {tramix_invalid_ver, vorlix_invalid_ver},
    {tramix_acl_denied, tramix_logon_disabled},
    {vorlix_overload, tramix_incoming_limit_reached},
};

bool is_of_network(result_t result) {
    constexpr result_t others[] = {result_closed,
                                   result_timeout,
                                   result_client_offline,
                                   vorlix_network_error,
                                   vorlix_keepalive_timeout,
                                   vorlix_no_dns_entry,
                                   vorlix_client_offline};
    return result.category == result_category_t::posix || result.category == result_category_t::resolver ||
           std::ranges::find(others, result) != std::end(others);
}

} // namespace

const end_reason_t& find_end_reason(result_t result, own_trouble_t trouble) {
    if (trouble == own_trouble_t::no_service && result == no_service.result)
        return no_service;
    if (trouble == own_trouble_t::no_relay && result == no_relay.result)
        return no_relay;
    if (trouble == own_trouble_t::no_network && is_of_network(result))
        result = result_relay_offline;
    const auto synonym = std::ranges::find(synonyms, result, &synonym_t::result);
    if (synonym != std::end(synonyms))
        result = synonym->reads_like;
    const auto found = std::ranges::find(reasons, result, &end_reason_t::result);
    return found == std::end(reasons) ? any_other : *found;
}

} // namespace app
