#include "ui/session/parts.h"

#include "ui/chat/chat_parts.h"
#include "ui/messages/message_parts.h"
#include "ui/session/comment_box.h"
#include "ui/session/session_menus.h"
#include "ui/session/session_status.h"
#include "ui/tunnels/tunnel_parts.h"

namespace app {

namespace {

constexpr session_parts_t::piece_t status[] = {
    refusal_text, privacy_icon, line_icon, tunnel_question, message_in_session};

constexpr session_parts_t::piece_t tools[] = {
    chat_button, actions_button, keyboard_button, display_button, permissions_button};

constexpr session_parts_t::panel_t panels[] = {vpn_panel};

constexpr session_parts_t::items_t actions[] = {
    elevation_item, switch_sides_item, ctrl_alt_del_item, screenshot_item, tunnel_item, restart_item};
constexpr session_parts_t::items_t keyboard[] = {keyboard_modes, android_keys};
constexpr session_parts_t::items_t display[] = {view_modes, picture_qualities, pointer_choices};
constexpr session_parts_t::items_t permissions[] = {sound_permission, input_permissions, key_choice};

constexpr session_parts_t::farewell_t farewell[] = {comment_box, message_at_end};

} // namespace

const session_parts_t session_parts = {.status = status,
                                       .tools = tools,
                                       .panels = panels,
                                       .farewell = farewell,
                                       .actions = actions,
                                       .keyboard = keyboard,
                                       .display = display,
                                       .permissions = permissions};

} // namespace app
