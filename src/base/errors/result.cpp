#include "base/errors/result.h"

#include <iterator>

#include "base/text/format.h"

namespace base {

namespace {

// The compiler tells when a code is left out.
#define NAME(code)                                                                                           \
    case code:                                                                                               \
        return #code

const char* name_of(result_code_t code) {
    switch (code) {
        NAME(result_unknown);
        NAME(result_success);
        NAME(result_quit);
        NAME(result_closed);
        NAME(result_timeout);
        NAME(result_aborted);
        NAME(result_invalid_state);
        NAME(result_invalid_argument);
        NAME(result_invalid_address);
        NAME(result_protocol_error);
        NAME(result_not_implemented);
        NAME(result_relay_offline);
        NAME(result_client_offline);
        NAME(result_terminated);
        NAME(result_not_supported);
        NAME(result_proxy_login_required);
        NAME(result_proxy_login_failed);
        NAME(result_proxy_not_found);
        NAME(result_ntlm_not_supported);
        NAME(result_hash_mismatch);
        NAME(result_client_offline_wakeable);
        NAME(result_client_offline_waking);
        NAME(result_wol_no_device);
        NAME(result_wol_not_supported);
        NAME(result_outgoing_limit_reached);
        NAME(result_limit_exceeded);
        NAME(result_invalid_packet);
        NAME(result_no_proxy_found);
        NAME(result_disabled);
        NAME(result_login_required);
        NAME(result_login_failed);
        NAME(result_postpone);
        NAME(result_reconnect);
        NAME(result_wrong_clock);
        NAME(result_untrusted);
    }
    return nullptr;
}

const char* name_of(vorlix_code_t code) {
    switch (code) {
        NAME(vorlix_unknown);
        NAME(vorlix_success);
        NAME(vorlix_invalid_ver);
        NAME(vorlix_invalid_cid);
        NAME(vorlix_invalid_cert);
        NAME(vorlix_invalid_alias);
        NAME(vorlix_network_error);
        NAME(vorlix_internal_error);
        NAME(vorlix_conflict);
        NAME(vorlix_decode_error);
        NAME(vorlix_relay_full);
        NAME(vorlix_connect_self);
        NAME(vorlix_invalid_zone);
        NAME(vorlix_time_limit);
        NAME(vorlix_conn_limit);
        NAME(vorlix_client_limit);
        NAME(vorlix_closed);
        NAME(vorlix_invalid_key);
        NAME(vorlix_not_supported);
        NAME(vorlix_closed_api);
        NAME(vorlix_no_wkl_found);
        NAME(vorlix_not_found);
        NAME(vorlix_end_of_stream);
        NAME(vorlix_closed_user);
        NAME(vorlix_roster_limit);
        NAME(vorlix_overload);
        NAME(vorlix_keepalive_timeout);
        NAME(vorlix_not_modified);
        NAME(vorlix_no_dns_entry);
        NAME(vorlix_session_cooldown);
        NAME(vorlix_client_offline);
        NAME(vorlix_postponed);
        NAME(vorlix_invalid_email);
        NAME(vorlix_not_verified);
        NAME(vorlix_pw_policy_violation);
    }
    return nullptr;
}

const char* name_of(tramix_code_t code) {
    switch (code) {
        NAME(tramix_unknown);
        NAME(tramix_quit);
        NAME(tramix_ipc_error);
        NAME(tramix_auth_failed);
        NAME(tramix_user_close);
        NAME(tramix_invalid_ver);
        NAME(tramix_rejected);
        NAME(tramix_logon_disabled);
        NAME(tramix_no_logon_frontend);
        NAME(tramix_switched_sides);
        NAME(tramix_console_disconnected);
        NAME(tramix_session_ended);
        NAME(tramix_retry_limit_reached);
        NAME(tramix_restarting);
        NAME(tramix_acl_denied);
        NAME(playback_file_not_found);
        NAME(playback_file_damaged);
        NAME(playback_file_invalid);
        NAME(display_server_not_supported);
        NAME(tramix_kicked);
        NAME(tramix_vpn_not_supported);
        NAME(tramix_no_capture_permissions);
        NAME(tramix_vpn_already_in_use);
        NAME(tramix_two_factor_auth_failed);
        NAME(tramix_two_factor_auth_not_supported);
        NAME(tramix_protocol_error);
        NAME(tramix_internal_error);
        NAME(tramix_auto_disconnect);
        NAME(tramix_incoming_limit_reached);
        NAME(tramix_could_not_remove_wallpaper);
        NAME(tramix_file_transfer_not_supported);
        NAME(tramix_user_busy);
    }
    return nullptr;
}

#undef NAME

const char* name_of(const result_t& result) {
    switch (result.category) {
    case result_category_t::general:
        return name_of(static_cast<result_code_t>(result.code));
    case result_category_t::vorlix:
        return name_of(static_cast<vorlix_code_t>(result.code));
    case result_category_t::tramix:
        return name_of(static_cast<tramix_code_t>(result.code));
    default:
        return nullptr;
    }
}

// Of the codes without a name, by category.
constexpr const char* formats[] = {
    "result_%u", "vorlix_%u", "win32_%u", "ssl_%x", "http_%u", "tramix_%u", "errno_%u", "h_errno_%u"};

} // namespace

string_t result_t::to_string() const {
    const auto index = static_cast<uint32_t>(category);
    if (index >= std::size(formats))
        return "unknown";
    const char* const name = name_of(*this);
    return name ? string_t(name) : string_format(runtime_format(formats[index]), code);
}

result_t errno_to_result(int error) {
    return {result_category_t::posix, static_cast<uint32_t>(error)};
}

} // namespace base
