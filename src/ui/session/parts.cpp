#include "ui/session/parts.h"

#include "ui/chat/chat_parts.h"
#include "ui/files/file_parts.h"
#include "ui/messages/message_parts.h"
#include "ui/recordings/recording_parts.h"
#include "ui/session/comment_box.h"
#include "ui/session/session_menus.h"
#include "ui/session/session_status.h"
#include "ui/tunnels/tunnel_parts.h"
#include "ui/whiteboard/whiteboard_parts.h"

namespace app {

namespace {

constexpr session_parts_t::piece_t status[] = {
    refusal_text, load_icons, privacy_icon, clipboard_icon, line_icon, tunnel_question, message_in_session};

constexpr session_parts_t::piece_t tools[] = {chat_button,
                                              actions_button,
                                              keyboard_button,
                                              display_button,
                                              permissions_button,
                                              whiteboard_button,
                                              recording_button};

constexpr session_parts_t::panel_t panels[] = {file_page, vpn_panel};
constexpr session_parts_t::piece_t strips[] = {whiteboard_tools};

constexpr session_parts_t::items_t actions[] = {elevation_item,
                                                switch_sides_item,
                                                ctrl_alt_del_item,
                                                screenshot_item,
                                                restart_item,
                                                tunnel_item,
                                                vpn_item};
constexpr session_parts_t::items_t keyboard[] = {keyboard_modes, android_keys};
constexpr session_parts_t::items_t display[] = {
    view_modes, resolution_item, picture_qualities, pointer_modes, pointer_choices, fragment_item};
constexpr session_parts_t::items_t permissions[] = {sound_permission, input_permissions, key_choice};

constexpr session_parts_t::farewell_t farewell[] = {comment_box, message_at_end};

constexpr session_parts_t session_parts = {.status = status,
                                           .tools = tools,
                                           .panels = panels,
                                           .strips = strips,
                                           .farewell = farewell,
                                           .actions = actions,
                                           .keyboard = keyboard,
                                           .display = display,
                                           .permissions = permissions};

// --- A recording, where nobody is at the other end

constexpr session_parts_t::piece_t player_status[] = {player_icon};
constexpr session_parts_t::piece_t player_tools[] = {actions_button, display_button, permissions_button};
constexpr session_parts_t::piece_t player_below[] = {player_controls};
constexpr session_parts_t::items_t player_actions[] = {screenshot_item};
constexpr session_parts_t::items_t player_display[] = {view_modes, pointer_modes};
constexpr session_parts_t::items_t player_permissions[] = {sound_permission};

constexpr session_parts_t recording_parts = {.status = player_status,
                                             .tools = player_tools,
                                             .below = player_below,
                                             .actions = player_actions,
                                             .display = player_display,
                                             .permissions = player_permissions};

} // namespace

const session_parts_t& parts_of(session_view_t& view) {
    return view.session().is_recording() ? recording_parts : session_parts;
}

} // namespace app
