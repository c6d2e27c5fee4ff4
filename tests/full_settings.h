#pragma once

#include <sstream>
#include <string>

#include "config/resources.h"

// For tests only.
namespace app {

// What no file can change, but accounts and invitations aren't switched off.
inline const std::string& full_settings() {
    static const std::string settings = [] {
        std::istringstream lines(std::string(base::embedded_resource("fixed.txt")));
        std::string all;
        for (std::string line; std::getline(lines, line);) {
            if (!line.starts_with("kl.features.user_account") &&
                !line.starts_with("kl.features.session_invitation"))
                all += line + "\n";
        }
        return all;
    }();
    return settings;
}

} // namespace app
