#pragma once

#include <cstdint>

#include "base/text/string.h"

namespace base {

// How a network or session operation ended: a code, and the category that gives the code its meaning. Both
// travel between computers. Every named code converts by itself:
//
//   result_t result = result_timeout;
//   result = errno_to_result(errno);
//   if (!result.is_success()) log_write_l5(log_, "%S", result.to_string());

enum class result_category_t : uint32_t {
    general,
    vorlix,   // what a relay server answers
    windows,  // a system error of a peer that runs Windows
    tls,      // an error of the TLS library
    http,     // the status in a proxy's reply
    tramix,   // what happens to a screen session
    posix,    // an errno
    resolver, // an h_errno
};

enum result_code_t : uint32_t {
    result_unknown,
    result_success,
    result_quit,
    result_closed,
    result_timeout,
    result_aborted,
    result_invalid_state,
    result_invalid_argument,
    result_invalid_address,
    result_protocol_error,
    result_not_implemented,
    result_relay_offline,
    result_client_offline,
    result_terminated,
    result_not_supported,
    result_proxy_login_required,
    result_proxy_login_failed,
    result_proxy_not_found,
    result_ntlm_not_supported,
    result_hash_mismatch,
    result_client_offline_wakeable,
    result_client_offline_waking,
    result_wol_no_device,
    result_wol_not_supported,
    result_outgoing_limit_reached = 26,
    result_limit_exceeded,
    result_invalid_packet,
    result_no_proxy_found,
    result_disabled,
    result_login_required,
    result_login_failed,
    result_postpone,
    result_reconnect,
    result_wrong_clock, // this computer's: for it, another's certificate isn't valid yet
    result_untrusted,   // the other end's certificate
};

enum vorlix_code_t : uint32_t {
    vorlix_unknown,
    vorlix_success,
    vorlix_invalid_ver,
    vorlix_invalid_cid,
    vorlix_invalid_cert,
    vorlix_invalid_alias,
    vorlix_network_error,
    vorlix_internal_error,
    vorlix_conflict,
    vorlix_decode_error,
    vorlix_relay_full,
    vorlix_connect_self,
    vorlix_invalid_zone,
    vorlix_time_limit,
    vorlix_conn_limit,
    vorlix_client_limit,
    vorlix_closed,
    vorlix_invalid_key,
    vorlix_not_supported,
    vorlix_closed_api = 20,
    vorlix_no_wkl_found = 22,
    vorlix_not_found,
    vorlix_end_of_stream,
    vorlix_closed_user,
    vorlix_roster_limit,
    vorlix_overload,
    vorlix_keepalive_timeout,
    vorlix_not_modified,
    vorlix_no_dns_entry,
    vorlix_session_cooldown = 33,
    vorlix_client_offline,
    vorlix_postponed,
    vorlix_invalid_email = 37,
    vorlix_not_verified,
    vorlix_pw_policy_violation,
};

enum tramix_code_t : uint32_t {
    tramix_unknown,
    tramix_quit,
    tramix_ipc_error,
    tramix_auth_failed,
    tramix_user_close,
    tramix_invalid_ver,
    tramix_rejected,
    tramix_logon_disabled,
    tramix_no_logon_frontend,
    tramix_switched_sides,
    tramix_console_disconnected,
    tramix_session_ended,
    tramix_retry_limit_reached,
    tramix_restarting,
    tramix_acl_denied,
    playback_file_not_found,
    playback_file_damaged,
    playback_file_invalid,
    display_server_not_supported,
    tramix_kicked,
    tramix_vpn_not_supported,
    tramix_no_capture_permissions,
    tramix_vpn_already_in_use,
    tramix_two_factor_auth_failed,
    tramix_two_factor_auth_not_supported,
    tramix_protocol_error,
    tramix_internal_error,
    tramix_auto_disconnect,
    tramix_incoming_limit_reached,
    tramix_could_not_remove_wallpaper,
    tramix_file_transfer_not_supported,
    tramix_user_busy, // he is being asked about somebody else
};

struct [[nodiscard]] result_t {
    result_category_t category = result_category_t::general;
    uint32_t code = 0;

    constexpr result_t() = default;
    constexpr result_t(result_category_t c, uint32_t n) : category(c), code(n) {}
    constexpr result_t(result_code_t n) : code(n) {}
    constexpr result_t(vorlix_code_t n) : category(result_category_t::vorlix), code(n) {}
    constexpr result_t(tramix_code_t n) : category(result_category_t::tramix), code(n) {}

    constexpr bool is_success() const { return *this == result_success || *this == vorlix_success; }
    string_t to_string() const; // the name, "errno_111" and the like, or "unknown"; also a translation key

    friend constexpr bool operator==(const result_t& a, const result_t& b) = default;
};

result_t errno_to_result(int error); // of a system call

} // namespace base
