#include "security/permissions.h"

#include <algorithm>

#include "base/text/format.h"

namespace app {

namespace {

struct names_t {
    char_view_t key, trace, legacy_key, legacy_name;
};

constexpr std::array<names_t, all_permissions.size()> names = {{
    {"input", "input", "control_input", "control_input"},
    {"audio", "audio", "hear_audio", "hear_audio"},
    {"clipboard", "clipboard", "sync_clipbrd", "sync_clipbrd"},
    {"block_input", "block input", "block_input", "block_input"},
    {"sas", "SAS", "", "sas"},
    {"file_manager", "file manager", "file_manager", "file_manager"},
    {"lock_desk", "lock account", "lock_account", "lock_account"},
    {"record_session", "record session", "record_session", "record_session"},
    {"whiteboard", "whiteboard", "whiteboard", "whiteboard"},
    {"tcp_tunnel", "TCP tunneling", "tcp_tunnel", "tcp_tunnel"},
    {"vpn", "VPN", "vpn", "vpn"},
    {"privacy_feature", "privacy", "privacy_feature", "privacy_feature"},
    {"clipboard_files", "clilpboard files", "clipboard.files", "clipboard_files"}, // spelled so in all logs
    {"restart", "restart", "restart", "restart"},
    {"sysinfo", "sysinfo", "sysinfo", "sysinfo"},
    {"user_pointer", "mouse pointer", "user_pointer", ""},
}};

const names_t& names_of(permission_id_t id) {
    static constexpr names_t unknown = {"", "ERROR", "", ""};
    const auto number = static_cast<uint32_t>(id);
    return number < names.size() ? names[number] : unknown;
}

} // namespace

array_t<permission_id_t> permission_granted_list(const permission_values_t& values) {
    array_t<permission_id_t> granted;
    for (const permission_id_t id : all_permissions) {
        if (values[id] == permission_value_t::on)
            granted.push(id);
    }
    return granted;
}

string_t permission_profile_trace_text(const permission_values_t& values) {
    string_t text = "\n\t";
    for (const permission_id_t id : all_permissions)
        text += string_format(
            "%S: %s;\n\t", permission_trace_name(id), values[id] == permission_value_t::on ? "Y" : "N");
    return text;
}

char_view_t permission_key_name(permission_id_t id) {
    return names_of(id).key;
}

char_view_t permission_trace_name(permission_id_t id) {
    return names_of(id).trace;
}

char_view_t permission_legacy_key(permission_id_t id) {
    return names_of(id).legacy_key;
}

char_view_t permission_legacy_name(permission_id_t id) {
    return names_of(id).legacy_name;
}

std::optional<permission_id_t> permission_from_legacy_name(char_view_t name) {
    const auto found =
        std::find_if(names.begin(), names.end(), [&](const names_t& n) { return n.legacy_name == name; });
    if (found == names.end())
        return {};
    return all_permissions[static_cast<size_t>(found - names.begin())];
}

} // namespace app
