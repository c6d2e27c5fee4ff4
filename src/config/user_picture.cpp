#include "config/user_picture.h"

#include <cstdlib>
#include <fstream>

#include "base/errors/exception.h"
#include "base/files/file_system.h"
#include "base/system/user.h"

namespace base {

string_t find_user_picture() {
    const string_t accounts = "/var/lib/AccountsService/", user = user_name_lookup();
    std::ifstream account((accounts + "users/" + user).c_str());
    for (std::string line; std::getline(account, line);) {
        const char_view_t path = line.starts_with("Icon=") ? view_trim(char_view_t(line).substr(5)) : "";
        if (!path.empty())
            return path;
    }
    if (account.bad())
        throw exception_t("Could not read user config file");
    // Where that is for root alone, everybody can still read the picture.
    if (string_t own = accounts + "icons/" + user; !account.is_open() && path_exists(own))
        return own;

    const string_t home = std::getenv("HOME");
    for (const char* name : {"/.face", "/.face.icon"}) {
        if (!home.is_empty() && path_exists(home + name))
            return home + name;
    }
    throw file_not_found_exception_t(home + "/.face.icon");
}

} // namespace base
