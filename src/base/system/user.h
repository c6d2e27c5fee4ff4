#pragma once

#include <cstdint>
#include <optional>
#include <vector>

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
std::vector<uint32_t> groups_of(const user_account_t& user); // his own and all others

// This process's user. Without an account the environment answers: HOME, USER.
string_t home_dir();
string_t user_name_lookup(); // "Unknown" where nothing tells it
bool is_system_user();       // such as a display manager's; root is none
bool is_system_user(uint32_t user_id);

} // namespace base
