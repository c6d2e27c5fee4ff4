/*
 * Looks users up in the system's databases; the questions about this process's user start from its
 * real user id.
 */
#include "base/system/user.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

namespace base {

std::optional<user_account_t> find_user(uint32_t user_id) {
    // The entry's names point into this buffer, so it must live until they are copied into the
    // result.
    std::vector<char> texts(65536);
    passwd entry;
    passwd* found = nullptr;
    // An unknown user is no error to getpwuid_r: it returns 0 and leaves the pointer null.
    if (getpwuid_r(user_id, &entry, texts.data(), texts.size(), &found) != 0 || !found)
        return std::nullopt;
    return user_account_t{entry.pw_uid, entry.pw_gid, entry.pw_name, entry.pw_dir};
}

std::vector<uint32_t> groups_of(const user_account_t& user) {
    int count = 64;
    std::vector<gid_t> groups(count);
    // If the array is too small, the call fails and puts the needed number into count.
    while (getgrouplist(user.name.c_str(), user.group_id, groups.data(), &count) < 0)
        groups.resize(count);
    // Here count is the number found, which may be below 64.
    groups.resize(count);
    return groups;
}

string_t home_dir() {
    const auto account = find_user(getuid());
    return account ? account->home : string_t(std::getenv("HOME"));
}

string_t user_name_lookup() {
    if (const auto account = find_user(getuid()))
        return account->name;
    const char* const name = std::getenv("USER");
    return name ? name : "Unknown";
}

bool is_system_user() {
    return is_system_user(getuid());
}
bool is_system_user(uint32_t user_id) {
    return user_id >= 1 && user_id <= 999;
}

} // namespace base
