#pragma once

#include "config/access_password.h"
#include "security/permission_profile.h"

// Where the settings hold the profiles. Each has an id, which is the name of a built-in one and a random
// number for any other:
//
//   kl.security.permission_profiles.define.1F00BA5=Support
//   kl.security.permission_profiles.1F00BA5.permissions.audio=1
//   kl.security.permission_profiles.permissions.audio=0            for the profiles that don't say
namespace app {

inline constexpr char_view_t profile_settings = "kl.security.permission_profiles";
inline constexpr char_view_t profile_definitions = "kl.security.permission_profiles.define.";

inline string_t profile_setting(char_view_t name) {
    return string_format("%S.%S", profile_settings, name);
}
inline string_t profile_setting(char_view_t id, char_view_t name) {
    return string_format("%S.%S.%S", profile_settings, id, name);
}
inline string_t permission_setting(char_view_t id, permission_id_t permission) {
    return string_format("%S.%S.permissions.%S", profile_settings, id, permission_key_name(permission));
}

inline password_keys_t profile_password_keys(char_view_t id) {
    if (id == profile_unattended_access)
        return access_password_keys;
    return {profile_setting(id, "pwd"), profile_setting(id, "salt")};
}

// Before there were profiles, settings held the permissions of these two.
struct legacy_profile_t {
    char_view_t id;
    char_view_t prefix; // of their settings
};
inline constexpr legacy_profile_t legacy_profiles[] = {
    {profile_default, "kl.security."},
    {profile_unattended_access, "kl.security.uaccess."},
};

} // namespace app
