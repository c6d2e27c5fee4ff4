#include "desktop/wallpaper.h"

#include <gio/gio.h>

#include <memory>

#include "desktop/desktop_kind.h"
#include "desktop/settings_schema.h"

namespace app {

namespace {

string_t read_desktop_setting(const char* schema, const char* key) {
    const settings_schema_t found = find_settings_schema(schema);
    if (!found || !g_settings_schema_has_key(found.get(), key))
        return {};
    const std::unique_ptr<GSettings, decltype(&g_object_unref)> settings(g_settings_new(schema),
                                                                         &g_object_unref);
    const std::unique_ptr<char, decltype(&g_free)> value(g_settings_get_string(settings.get(), key), &g_free);
    return value.get();
}

} // namespace

string_t current_wallpaper_path() {
    string_t address;
    switch (detect_desktop_environment()) {
    case desktop_kind_t::mate:
        return read_desktop_setting("org.mate.background", "picture-filename");
    case desktop_kind_t::gnome_deprecated:
    case desktop_kind_t::unity:
        address = read_desktop_setting("org.gnome.desktop.background", "picture-uri");
        break;
    case desktop_kind_t::cinnamon:
        address = read_desktop_setting("org.cinnamon.desktop.background", "picture-uri");
        break;
    default:
        return {};
    }
    const std::unique_ptr<char, decltype(&g_free)> path(
        g_filename_from_uri(address.c_str(), nullptr, nullptr), &g_free); // of "my%20cat.jpg", too
    if (path)
        return path.get();
    constexpr char_view_t file_scheme = "file://"; // some programs write "100%.jpg" and "#1.jpg" as they are
    return address.starts_with(file_scheme) ? address.substr(file_scheme.size()) : address;
}

} // namespace app
