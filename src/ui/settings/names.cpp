#include "ui/settings/names.h"

#include <algorithm>

namespace app {

namespace {

using namespace settings_number;

constexpr struct {
    char_view_t name;
    uint32_t number;
    bool is_for_administrator = false;
} names[] = {
    {"ui", interface},
    {"security", security, true},
    {"security:set-password", set_password, true},
    {"privacy", privacy},
    {"video", display},
    {"audio", audio},
    {"connection", connection, true},
    {"capture", capture, true},
    {"file_transfer", file_transfer},
    {"recording", recording, true},
    {"about", about},
    {"printer", printer},
    {"wol", wake_on_lan, true},
};

} // namespace

std::optional<uint32_t> settings_number_of(char_view_t name, bool is_for_administrator) {
    for (const auto& page : names) {
        if (page.name == name && (page.is_for_administrator || !is_for_administrator))
            return page.number;
    }
    return {};
}

char_view_t settings_name_of(uint32_t number) {
    const auto found =
        std::ranges::find_if(names, [number](const auto& page) { return page.number == number; });
    return found == std::end(names) ? char_view_t() : found->name;
}

} // namespace app
