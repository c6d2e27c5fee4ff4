#pragma once

#include <optional>

#include "config/translations.h"
#include "security/permissions.h"

namespace app {

// The built-in profiles. What users create has names that don't begin with "_".
inline constexpr char_view_t profile_default = "_default";
inline constexpr char_view_t profile_full_access = "_full_access";
inline constexpr char_view_t profile_screen_sharing = "_screen_sharing";
inline constexpr char_view_t profile_unattended_access = "_unattended_access";
inline constexpr char_view_t profile_previous_session = "_previous_session"; // what a peer had the last time
inline constexpr char_view_t profile_custom_permissions = "_custom_permissions"; // the user's changes to one
inline constexpr char_view_t profile_scam_protection = "_scam_protection";       // grants nothing
inline constexpr char_view_t profile_session_invitation = "_session_invitation";
inline constexpr char_view_t profile_file_transfer = "_file_transfer";

// What the remote user of a session may do, and what the local one may change about it. A new one grants
// nothing.
struct permission_profile_t {
    string_t name;
    string_t password, salt; // as config/access_password.h stores them

    permission_values_t values;
    permission_values_t changeable; // in the accept window
    permission_value_t enabled = {};
    permission_value_t show_in_accept_window = {}; // as a choice
    permission_value_t can_switch_profile = {};    // to another one during the session

    // What no user can change in the settings.
    permission_map_t<bool> value_fixed;
    bool name_fixed = false;
    bool password_fixed = false;
    bool enabled_fixed = false;
    bool show_fixed = false;
    bool can_switch_fixed = false;

    bool has(permission_id_t id) const; // it is on, and so is what it needs
    bool is_changeable(permission_id_t id) const { return changeable[id] == permission_value_t::on; }
    bool is_enabled() const { return enabled == permission_value_t::on; }
    bool can_switch() const { return can_switch_profile == permission_value_t::on; }
    bool has_password() const { return !password.is_empty(); }

    friend bool operator==(const permission_profile_t&, const permission_profile_t&) = default;
};

// Says nothing yet: saving it changes only what has been set in it.
permission_profile_t unset_permission_profile();

// The form in which profiles are stored and sent, without the password.
string_t profile_to_text(const permission_profile_t& profile);
std::optional<permission_profile_t> profile_from_text(char_view_t text); // nothing for any other text

// Built-in profiles are shown under translated names, all others under their own.
string_t profile_display_name(char_view_t name, const translations_t& translations);
string_t profile_from_display_name(char_view_t text, const translations_t& translations);

} // namespace app
