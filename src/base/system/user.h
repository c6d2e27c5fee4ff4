#pragma once

#include <cstdint>
#include <optional>

#include "base/containers/callable.h"
#include "base/text/string.h"

namespace base {

// A user of this computer, as the password database knows them.
struct user_account_t {
    uint32_t user_id;
    uint32_t group_id;
    string_t name;
    string_t home;
};
std::optional<user_account_t> find_user(uint32_t user_id);

// This process's user. Without an account the environment answers: HOME, USER.
string_t home_dir();
string_t user_name_lookup(); // "Unknown" where nothing tells it
bool is_system_user();       // such as a display manager's; root is none
string_t config_root_dir();  // "/etc" for root, else the home directory

// The login session at the screen. Start-up installs who knows it; before that, and without a login manager,
// it is this process's own user.
struct login_session_t {
    uint32_t number; // only to compare: another number is another session; UINT32_MAX where there is none
    uint32_t user_id;
};
void login_session_source_set(callable_t<login_session_t()> source);
login_session_t active_login_session();
inline uint32_t login_session_active_value() {
    return active_login_session().number;
}

} // namespace base
