#include <gtest/gtest.h>

#include <regex>
#include <set>
#include <sstream>

#include "config/resources.h"
#include "config/test_code.h"

namespace base {
namespace {

// An administrator who sets one that nothing reads waits in vain. Those stand at the end of the defaults,
// where a line says so.
TEST(default_settings, are_read_or_stand_at_the_end) {
    std::set<std::string> texts;
    const std::string code = std::regex_replace(program_code(), std::regex("(^|\\s)//.*"), "");
    const std::regex text("\"([a-z0-9_.]+)\"");
    for (std::sregex_iterator at(code.begin(), code.end(), text), end; at != end; ++at)
        texts.insert((*at)[1]);
    // Those of profiles have their names in between. The two others had the rights before there were
    // profiles.
    const auto is_read = [&](const std::string& key) {
        for (const std::string prefix : {"kl.security.uaccess.", "kl.security."}) {
            if (key.starts_with(prefix) && texts.contains(key.substr(prefix.size())))
                return true;
        }
        return texts.contains(key) || key.starts_with("kl.security.permission_profiles.");
    };

    std::istringstream lines{std::string(embedded_resource("defaults.txt"))};
    bool is_end = false;
    for (std::string line; std::getline(lines, line);) {
        is_end |= line.starts_with("# --- Nothing reads these");
        if (line.starts_with("kl.")) {
            EXPECT_EQ(is_read(line.substr(0, line.find('='))), !is_end) << line;
        }
    }
    EXPECT_TRUE(is_end);
}

} // namespace
} // namespace base
