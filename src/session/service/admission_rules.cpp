/*
 * Decides from the settings whether a caller may have a session, and what he has to pass on the
 * way. judge_request() runs through the rules in a fixed order and returns the first refusal; it
 * changes nothing and counts nothing, so the number of running sessions and the lockout come from
 * its caller as facts. The questions whether the user at the screen can be asked, and whether a
 * code is needed, stand apart from it. Where a setting is missing or unclear, the switches, the
 * user's consent and the codes take the stricter side, while the limit on sessions and the file
 * manager take the open one.
 */
#include "session/service/admission_rules.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/format.h"
#include "config/settings_map.h"
#include "protocol/peer/channels.h"
#include "security/two_factor.h"

namespace app {

namespace {

const log_source_t& log() {
    static const log_source_t source("admission");
    return source;
}

// A text that is neither true nor false, such as "yes" or one with a remark behind it, lets nobody in by
// mistake.
bool is_on(const config_store_t& settings, char_view_t key, bool if_unclear) {
    // `if_unclear` has to be the strict side of each switch: false for one that lets callers in,
    // true for one that turns a check on.
    const auto value = settings.read_bool(key);
    if (!value)
        log_write_l4(log(), "%S is neither true nor false: taken for %s", key, if_unclear ? "true" : "false");
    return value.value_or(if_unclear);
}

// Only what the relay vouches for counts: anybody can claim an ID.
bool access_list_allows(config_store_t& settings, const vorlix::remote_t& caller) {
    // An empty list lets nobody in. An alias has to match as a whole, while for an ID the entry is
    // a pattern. Without an ID or an alias the text is empty, and is left out, or a blank entry
    // would match it.
    const settings_map_t list(settings, layer_id_t::none, "kl.security.acl_list");
    const string_t id = caller.id ? string_format("%u", caller.id) : string_t();
    const string_t alias = ascii_to_lower(caller.alias);
    return std::ranges::any_of(list.entries(), [&](const auto& entry) {
        const string_t name = ascii_to_lower(view_trim(entry.name)); // a file may have blanks behind each ";"
        return (!alias.is_empty() && alias == name) || (!id.is_empty() && id.wildcard_match(name));
    });
}

} // namespace

uint32_t common_version(const peer::request_t& request) {
    // Tries the highest first. With a range of 2 to 9 and the numbers 2 and 3, 4 fails for not
    // being listed, and 3 is returned. Without numbers the range alone counts, which gives 4.
    for (uint32_t version = 4; version > 0; --version) {
        if (version >= request.lowest_version && version <= request.highest_version &&
            (request.numbers.is_empty() || request.numbers.contains(version)))
            return version;
    }
    return 0;
}

bool accepts_sessions(const config_store_t& settings) {
    for (const char* const key : {"kl.features.accept", "kl.security.login_enabled"}) {
        if (!is_on(settings, key, false)) {
            log_write_l6(log(), "refused by \"%s\"", key);
            return false;
        }
    }
    return true;
}

bool has_room_for_session(const config_store_t& settings, uint32_t running) {
    // 0 and a missing value both mean no limit. With a limit of 2, one running session leaves room
    // and two don't.
    const uint32_t limit = settings.read_uint32("kl.session.limit_incoming").value_or(0);
    return limit == 0 || running < limit;
}

result_t judge_request(config_store_t& settings, const peer::request_t& request,
                       const request_facts_t& facts) {
    // The order decides which reason a caller hears when several apply: a disabled login hides all
    // others, and a lockout comes before the access list.
    if (!accepts_sessions(settings))
        return tramix_logon_disabled;
    if (common_version(request) == 0) {
        log_write_l5(log(), "speaks only %u to %u", request.lowest_version, request.highest_version);
        return tramix_invalid_ver;
    }
    if (!has_room_for_session(settings, facts.running))
        return tramix_incoming_limit_reached;

    // Compared as a whole, so a mask with one more bit isn't refused here. The rule counts only
    // where the setting is fixed and false.
    constexpr uint32_t files_and_chat = 10;
    const auto files = settings.read("kl.security.file_manager");
    if (request.channel_mask == files_and_chat && files && files->is_fixed() &&
        !settings.read_bool("kl.security.file_manager").value_or(true)) {
        log_write_l5(log(), "files are not offered");
        return tramix_rejected;
    }
    using bit_t = peer::session_channel_bit_t;
    // Concerns those who want files without the session channel itself; a request for both goes
    // on.
    if (peer::has_channel(request.channel_mask, bit_t::filebrowser) &&
        !peer::has_channel(request.channel_mask, bit_t::tramix) &&
        !settings.read_bool("kl.features.file_manager").value_or(true)) {
        log_write_l5(log(), "there is no file manager");
        return tramix_rejected;
    }
    if (facts.is_locked_out) {
        log_write_l5(log(), "%u has failed too often", facts.caller.id);
        return tramix_retry_limit_reached;
    }
    // An unclear switch leaves the list in force.
    if (is_on(settings, "kl.security.acl_enabled", true) && !access_list_allows(settings, facts.caller)) {
        log_write_l5(log(), "%u isn't on the access list", facts.caller.id);
        return tramix_acl_denied;
    }
    return result_success;
}

interactive_access_t interactive_access(const config_store_t& settings, const ipc_service_t& processes,
                                        const std::optional<login_session_t>& screen) {
    // 2 refuses, 1 also wants a window of the user at the screen, and other values need only
    // somebody who has logged in.
    const uint32_t rule = settings.read_uint32("kl.security.interactive_access").value_or(2); // as in is_on()
    if (rule == 2)
        return interactive_access_t::refused;
    // Has to come before the search for a window, which reads the user from `screen`.
    if (!screen || screen->is_login_screen)
        return interactive_access_t::needs_user;
    if (rule == 1 && !processes.find(ipc::role_t::frontend, screen->user_id))
        return interactive_access_t::needs_window;
    return interactive_access_t::allowed;
}

bool two_factor_required(const config_store_t& settings, two_factor_way_t way) {
    if (!two_factor_is_enabled(settings))
        return false;
    // Without the setting all bits are set, so each way needs a code. With flags of 1,
    // remembered_way does and restart_way doesn't. password_way has no bit: 0 == 0 holds for all
    // flags, so a password needs a code whenever two factors are enabled.
    const uint32_t flags = settings.read_uint32("kl.security.two_factor_auth_flags").value_or(UINT32_MAX);
    return (flags & way) == way;
}

} // namespace app
