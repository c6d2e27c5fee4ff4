#include "desktop/desktop_shortcut.h"

#include <glib.h>
#include <unistd.h>

#include <memory>

#include "base/files/directories.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/files/file_update.h"
#include "base/files/paths.h"
#include "base/processes/process.h"
#include "base/text/ascii.h"
#include "base/text/display_text.h"
#include "base/text/format.h"

namespace app {

namespace {

constexpr const char *group = G_KEY_FILE_DESKTOP_GROUP, *program = "kelvane";

using key_file_t = std::unique_ptr<GKeyFile, decltype(&g_key_file_free)>;
using glib_text_t = std::unique_ptr<char, decltype(&g_free)>;

// One argument in a line that is to be run, whatever it holds.
string_t quoted(char_view_t argument) {
    string_t text = "\"";
    for (const char c : argument) {
        if (char_view_t("\"`$\\").find(c) != char_view_t::npos)
            text.append('\\');
        if (c == '%')
            text.append('%');
        text.append(c);
    }
    text.append('"');
    return text;
}

// What the program would take for something else is named as an address. "office-kelvane:7071" would be a
// link to 7071: in a link of its own, which ends with an empty password, it is a computer and its port.
string_t arguments_for(const string_t& address) {
    if (ascii_to_lower(address).find("kelvane:") != string_t::not_found)
        return " " + quoted("kelvane:" + address + ":");
    const bool is_other = address.starts_with("--") || address.ends_with(".kelvane");
    return (is_other ? " --connect " : " ") + quoted(address);
}

bool calls(const string_t& file, const string_t& address) {
    string_t text;
    const key_file_t entry(g_key_file_new(), g_key_file_free);
    if (file_read_text(file, text) != io_ok ||
        !g_key_file_load_from_data(entry.get(), text.c_str(), text.length(), G_KEY_FILE_NONE, nullptr))
        return false;
    const glib_text_t line(g_key_file_get_string(entry.get(), group, "Exec", nullptr), g_free);
    return string_t(line.get()).ends_with(arguments_for(address));
}

// A computer without an ID has the first free name, unless it has one already.
string_t file_for(const desktop_shortcut_t& shortcut) {
    if (shortcut.id != 0)
        return user_folder_file_path(string_format("%i.desktop", static_cast<int32_t>(shortcut.id)));
    for (const string_t& name : dir_list(user_folder_file_path({}))) {
        string_t path = user_folder_file_path(name);
        if ((name == "0.desktop" || name.wildcard_match("0-*.desktop")) && calls(path, shortcut.address))
            return path;
    }
    string_t path = user_folder_file_path("0.desktop");
    for (uint32_t number = 2; path_exists(path); ++number)
        path = user_folder_file_path(string_format("0-%u.desktop", number));
    return path;
}

// Where no installation has brought the program's icon, the user gets it for himself.
void provide_icon(char_view_t drawing) {
    constexpr const char *folder = "icons/hicolor/scalable/apps", *name = "kelvane.svg";
    for (const char* const* data = g_get_system_data_dirs(); *data; ++data) {
        if (path_exists(path_join(path_join(*data, folder), name)))
            return;
    }
    const string_t own = path_join(g_get_user_data_dir(), folder);
    if (!path_exists(path_join(own, name)) && make_dirs_recursive(own))
        file_t(path_join(own, name), file_access_t::read_write, file_creation_t::truncate, 0644)
            .write_text(drawing);
}

} // namespace

void desktop_shortcut_t::save(char_view_t program_icon) const {
    const bool is_by_id = id != 0 && address == string_format("%u", id);
    const string_t shown = !name.is_empty() ? name : is_by_id ? format_thousands(id) : address;
    const bool has_picture = !picture.is_empty() && access(picture.c_str(), R_OK) == 0;
    if (!has_picture)
        provide_icon(program_icon);
    const bool is_in_path = !find_program(program).is_empty();
    const string_t own_path = exe_location().path;

    const struct {
        const char* key;
        string_t value;
    } lines[] = {
        {"Name", shown},
        {"GenericName", "Kelvane"},
        {"X-GNOME-FullName", "Kelvane"},
        {"Exec", (is_in_path ? string_t(program) : quoted(own_path)) + arguments_for(address)},
        {"Icon", has_picture ? picture : program},
        {"Terminal", "false"},
        {"TryExec", is_in_path ? program : own_path},
        {"Type", "Application"},
        {"Categories", "Network;GTK;"},
    };
    const key_file_t entry(g_key_file_new(), g_key_file_free);
    for (const auto& [key, value] : lines)
        g_key_file_set_string(entry.get(), group, key, value.c_str());
    const glib_text_t text(g_key_file_to_data(entry.get(), nullptr, nullptr), g_free);

    file_t(file_for(*this), file_access_t::read_write, file_creation_t::truncate, 0755)
        .write_text(string_t("#!/usr/bin/env xdg-open\n") + text.get());
}

} // namespace app
