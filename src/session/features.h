#pragma once

#include <cstdint>

#include "protocol/peer/channels.h"
#include "security/permissions.h"

namespace app {

// What the viewer asks of the host: the commands of peer::command_t, each with its argument.
enum class session_command_t : uint8_t {
    level_at_once = 1,    // of the picture's coding, 0 to 9
    audio = 2,            // those that switch a feature have 1 or 0
    clipboard = 3,        // text and files
    move_size_help = 4,   // whether windows are moved and sized as frames
    input = 5,            // whether he wants to control
    show_pointer = 6,     // kl.image.show_remote_cursor_option
    adaptive_quality = 7, // 0 off, else 1 more than kl.image.quality_preset
    vp8_quality = 8,      // 0 to 63
    send_screen = 10,     // whether he wants to see the screen at all
    level = 11,           // for each part of the picture when it changes next
    block_input = 12,
    fit_mode = 13,  // the size of his view: width << 16 | height
    tell_anew = 14, // pointer, monitors, layout and which monitor is in use
    sysinfo = 15,   // an answer is wanted
    lock_desk = 16,
    privacy = 17,
    reset_picture = 18, // he has lost the thread
    lossless = 19,
    reset_mode = 20, // as it was before fit_mode
    clipboard_files = 21,
    clipboard_text = 22, // in place of `clipboard`, where the host has clipboard_split
};

// A feature of a session that somebody may allow, as both ends know it.
struct feature_t {
    permission_id_t permission;
    uint8_t code; // in peer::permission_t, by which the host tells how it stands
    // By which the viewer switches it, in peer::command_t. None where he can't.
    session_command_t command;
    peer::session_channel_bit_t
        channel; // a session without it in its mask hasn't got the feature at its start
};

constexpr session_command_t no_command{};

inline constexpr feature_t session_features[] = {
    {permission_id_t::input, 4, session_command_t::input, peer::session_channel_bit_t::input},
    {permission_id_t::audio, 2, session_command_t::audio, peer::session_channel_bit_t::audio},
    {permission_id_t::clipboard, 3, session_command_t::clipboard, peer::session_channel_bit_t::clipboard},
    {permission_id_t::block_input, 7, session_command_t::block_input, peer::session_channel_bit_t::input},
    {permission_id_t::sas, 1, no_command, peer::session_channel_bit_t::input},
    {permission_id_t::file_manager, 9, no_command, peer::session_channel_bit_t::filebrowser},
    {permission_id_t::lock_desk, 10, session_command_t::lock_desk, peer::session_channel_bit_t::tramix},
    {permission_id_t::record_session, 11, no_command, peer::session_channel_bit_t::tramix},
    {permission_id_t::whiteboard, 12, no_command, peer::session_channel_bit_t::tramix},
    {permission_id_t::tcp_tunnel, 13, no_command, peer::session_channel_bit_t::tcp_tunnel},
    {permission_id_t::vpn, 15, no_command, peer::session_channel_bit_t::vpn},
    {permission_id_t::privacy_feature, 14, session_command_t::privacy, peer::session_channel_bit_t::tramix},
    {permission_id_t::clipboard_files,
     16,
     session_command_t::clipboard_files,
     peer::session_channel_bit_t::clipboard},
    {permission_id_t::restart, 8, no_command, peer::session_channel_bit_t::tramix},
    {permission_id_t::sysinfo, 17, no_command, peer::session_channel_bit_t::tramix},
    {permission_id_t::user_pointer, 18, no_command, peer::session_channel_bit_t::tramix},
};

// Null for one that is none, as other computers may send it.
constexpr const feature_t* find_feature_by_code(uint32_t code) {
    for (const feature_t& feature : session_features) {
        if (feature.code == code)
            return &feature;
    }
    return nullptr;
}
constexpr const feature_t& feature_of(permission_id_t permission) {
    return session_features[static_cast<uint32_t>(permission)]; // it has them in the order of their numbers
}

static_assert([] {
    for (const permission_id_t permission : all_permissions) {
        if (feature_of(permission).permission != permission)
            return false;
    }
    return std::size(session_features) == all_permissions.size();
}());

} // namespace app
