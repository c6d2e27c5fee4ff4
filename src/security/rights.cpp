#include "security/rights.h"

#include <algorithm>

namespace app {

namespace {

using id_t = permission_id_t;
using can_t = peer::capability_t;
using bit_t = peer::session_channel_bit_t;
using command_t = session_command_t;

template <class... T>
constexpr peer::capability_flags_t can(T... capabilities) {
    return peer::capability_flags_t::of(capabilities...);
}

// A session for the screen has files, too, and a VPN. One for files has tunnels and a VPN.
template <class... T>
constexpr bit_t any_of(T... channels) {
    return static_cast<bit_t>((static_cast<uint32_t>(channels) | ...));
}

constexpr right_t rights[] = {
    {.permission = id_t::audio,
     .key = "audio",
     .trace = "audio",
     .legacy_key = "hear_audio",
     .code = 2,
     .command = command_t::audio,
     .channel = bit_t::audio,
     .capabilities = can(can_t::sound_src),
     .text = "kl.cfg.sec.perm.audio",
     .button = {3, "kl.accept.auth.sound", "loudspeaker"}},
    {.permission = id_t::input,
     .key = "input",
     .trace = "input",
     .legacy_key = "control_input",
     .code = 4,
     .command = command_t::input,
     .channel = bit_t::input,
     .text = "kl.cfg.sec.perm.ctrl",
     .button = {1, "kl.accept.auth.control", "mouse"}},
    {.permission = id_t::restart,
     .key = "restart",
     .trace = "restart",
     .legacy_key = "restart",
     .code = 8,
     .channel = bit_t::tramix,
     .capabilities = can(can_t::remote_restart, can_t::force_remote_restart),
     .needs = id_t::input,
     .text = "kl.cfg.sec.perm.restart_pc"},
    {.permission = id_t::privacy_feature,
     .key = "privacy_feature",
     .trace = "privacy",
     .legacy_key = "privacy_feature",
     .code = 14,
     .command = command_t::privacy,
     .channel = bit_t::tramix,
     .capabilities = can(can_t::privacy_feature),
     .needs = id_t::input,
     .beginning = right_t::is_asked_for,
     .shuts_user_out = true,
     .text = "kl.cfg.sec.perm.privacy_feature",
     .button = {7, "kl.accept.auth.privacy_feature", "eye_crossed_out"}},
    {.permission = id_t::block_input,
     .key = "block_input",
     .trace = "block input",
     .legacy_key = "block_input",
     .code = 7,
     .command = command_t::block_input,
     .channel = bit_t::input,
     .capabilities = can(can_t::block_input),
     .needs = id_t::input,
     .beginning = right_t::is_asked_for,
     .shuts_user_out = true,
     .text = "kl.cfg.sec.perm.block"},
    {.permission = id_t::lock_desk,
     .key = "lock_desk",
     .trace = "lock account",
     .legacy_key = "lock_account",
     .code = 10,
     .command = command_t::lock_desk,
     .channel = bit_t::tramix,
     .needs = id_t::input,
     .beginning = right_t::is_asked_for,
     .text = "kl.cfg.sec.perm.lock_account"},
    {.permission =
         id_t::sas, // the keys that no program catches: kept and sent like the others, but never offered
     .key = "sas",
     .trace = "SAS",
     .legacy_key = "",
     .code = 1,
     .channel = bit_t::input,
     .needs = id_t::input},
    {.permission = id_t::clipboard,
     .key = "clipboard",
     .trace = "clipboard",
     .legacy_key = "sync_clipbrd",
     .code = 3,
     .command = command_t::clipboard,
     .channel = bit_t::clipboard,
     .text = "kl.cfg.sec.perm.clipbrd",
     .button = {2, "kl.accept.auth.clipboard", "clipboard"}},
    {.permission = id_t::clipboard_files,
     .key = "clipboard_files",
     .trace = "clilpboard files", // spelled so in all logs
     .legacy_key = "clipboard.files",
     .code = 16,
     .command = command_t::clipboard_files,
     .channel = bit_t::clipboard,
     .capabilities = can(can_t::clip_paste_files, can_t::clip_src_files),
     .needs = id_t::clipboard,
     .text = "kl.cfg.sec.perm.clipbrd.files"},
    {.permission = id_t::sysinfo,
     .key = "sysinfo",
     .trace = "sysinfo",
     .legacy_key = "sysinfo",
     .code = 17,
     .channel = bit_t::tramix,
     .works_without_screen = true,
     .capabilities = can(can_t::sysinfo),
     .text = "kl.cfg.sec.perm.sysinfo"},
    {.permission = id_t::user_pointer,
     .key = "user_pointer",
     .trace = "mouse pointer",
     .legacy_key = "user_pointer",
     .code = 18,
     .channel = bit_t::tramix,
     .text = "kl.cfg.sec.perm.user_pointer"},
    {.permission = id_t::whiteboard,
     .key = "whiteboard",
     .trace = "whiteboard",
     .legacy_key = "whiteboard",
     .code = 12,
     .channel = bit_t::tramix,
     .capabilities = can(can_t::whiteboard),
     .text = "kl.cfg.sec.perm.whiteboard",
     .button = {5, "kl.accept.auth.whiteboard", "pen_and_board"}},
    {.permission = id_t::file_manager,
     .key = "file_manager",
     .trace = "file manager",
     .legacy_key = "file_manager",
     .code = 9,
     .channel = any_of(bit_t::filebrowser, bit_t::tramix),
     .works_without_screen = true,
     .capabilities = can(can_t::filetransfer_server),
     .text = "kl.cfg.sec.perm.file_manager",
     .button = {4, "kl.accept.auth.file_manager", "folder"}},
    {.permission = id_t::tcp_tunnel,
     .key = "tcp_tunnel",
     .trace = "TCP tunneling",
     .legacy_key = "tcp_tunnel",
     .code = 13,
     .channel = any_of(bit_t::tcp_tunnel, bit_t::filebrowser),
     .works_without_screen = true,
     .capabilities = can(can_t::tcp_tunnel),
     .text = "kl.cfg.sec.perm.tcp_tunnel",
     .button = {8, "kl.accept.auth.tcp_tunnel", "tunnel"}},
    {.permission = id_t::vpn,
     .key = "vpn",
     .trace = "VPN",
     .legacy_key = "vpn",
     .code = 15,
     .channel = any_of(bit_t::vpn, bit_t::filebrowser, bit_t::tramix),
     .works_without_screen = true,
     .capabilities = can(can_t::vpn),
     .text = "kl.cfg.sec.perm.vpn",
     .button = {9, "kl.accept.auth.vpn", "vpn"}},
    {.permission = id_t::record_session,
     .key = "record_session",
     .trace = "record session",
     .legacy_key = "record_session",
     .code = 11,
     .channel = bit_t::tramix,
     .text = "kl.accept.auth.record_session",
     .button = {6, "kl.accept.auth.record_session", "record"}},
};

constexpr auto places = [] { // of the rows, by their permissions' numbers
    std::array<size_t, all_permissions.size()> found{};
    found.fill(std::size(rights));
    for (size_t row = 0; row < std::size(rights); ++row)
        found.at(static_cast<size_t>(rights[row].permission)) = row;
    return found;
}();
static_assert(std::ranges::find(places, std::size(rights)) == places.end(), "each permission has a row");

} // namespace

std::span<const right_t> all_rights() {
    return rights;
}

const right_t& right_of(permission_id_t permission) {
    if (static_cast<size_t>(permission) >= places.size())
        throw invalid_argument_exception_t("index");
    return rights[places[static_cast<size_t>(permission)]];
}

const right_t* find_right_by_code(uint32_t code) {
    const auto found = std::ranges::find(rights, code, &right_t::code);
    return found == std::end(rights) ? nullptr : found;
}

} // namespace app
