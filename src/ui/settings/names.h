#pragma once

#include <optional>

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// The pages of the settings by their numbers, as `--settings:NAME` and processes name them to each other.
namespace settings_number {
constexpr uint32_t interface = 1, security = 2, set_password = 3, privacy = 4, display = 5, audio = 6,
                   connection = 7, capture = 8, file_transfer = 9, recording = 10, about = 12, printer = 13,
                   vpn = 14, wake_on_lan = 15;
}

// Some have a page in the administrator's window, too.
std::optional<uint32_t> settings_number_of(char_view_t name, bool is_for_administrator);
char_view_t settings_name_of(uint32_t number); // "" for one without a name

} // namespace app
