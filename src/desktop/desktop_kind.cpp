#include "desktop/desktop_kind.h"

#include <cstdlib>
#include <utility>

#include "base/names.h"
#include "base/text/ascii.h"

namespace app {

desktop_kind_t detect_desktop_environment() {
    const string_t name = ascii_to_lower(string_t(std::getenv("XDG_CURRENT_DESKTOP")));
    // In this order: "ubuntu:GNOME" and "X-Cinnamon" are names, too.
    constexpr std::pair<const char*, desktop_kind_t> kinds[] = {
        {"mate", desktop_kind_t::mate},
        {"cinnamon", desktop_kind_t::cinnamon},
        {"kde", desktop_kind_t::kde},
        {"xfce", desktop_kind_t::xfce},
        {"lxde", desktop_kind_t::lxde},
        {"unity", desktop_kind_t::unity},
        {"gnome", desktop_kind_t::gnome},
    };
    for (const auto& [text, kind] : kinds) {
        if (name.find(text) == string_t::not_found)
            continue;
        const string_t session(std::getenv("GNOME_DESKTOP_SESSION_ID"));
        const bool is_deprecated = session.find("deprecated") != string_t::not_found;
        return kind == desktop_kind_t::gnome && is_deprecated ? desktop_kind_t::gnome_deprecated : kind;
    }
    return desktop_kind_t::other;
}

} // namespace app
