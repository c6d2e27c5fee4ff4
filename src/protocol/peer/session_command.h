#pragma once

#include <cstdint>

namespace peer {

// What the viewer asks of the host: the commands of peer::command_t, each with its argument.
enum class session_command_t : uint8_t {
    none = 0,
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
    reset = 18, // picture and sound: he has lost the thread
    lossless = 19,
    reset_mode = 20, // as it was before fit_mode
    clipboard_files = 21,
    clipboard_text = 22, // in place of `clipboard`, where the host has clipboard_split
};

} // namespace peer
