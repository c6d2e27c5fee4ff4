#pragma once

#include "ui/session/session_view.h"

namespace app {

// Buttons that open the menus of parts.cpp.
std::unique_ptr<session_piece_t> actions_button(session_view_t& view);
std::unique_ptr<session_piece_t> keyboard_button(session_view_t& view);
std::unique_ptr<session_piece_t> display_button(session_view_t& view);
std::unique_ptr<session_piece_t> permissions_button(session_view_t& view);

// For the menu of actions: an item that asks the user something. It can be chosen while nothing else is
// asked.
menu_item_t question_item(session_view_t& view, const char* text, const char* drawing,
                          callable_t<std::unique_ptr<dialog_t>()> make, callable_t<bool()> can);
// For the menu of permissions: a right that the user wants to have there, or not.
menu_item_t permission_item(session_view_t& view, const char* text, permission_id_t permission);

// What the menus have of the session itself.
std::vector<menu_item_t> elevation_item(session_view_t& view);
std::vector<menu_item_t> switch_sides_item(session_view_t& view);
std::vector<menu_item_t> ctrl_alt_del_item(session_view_t& view);
std::vector<menu_item_t> screenshot_item(session_view_t& view);
std::vector<menu_item_t> restart_item(session_view_t& view);
std::vector<menu_item_t> keyboard_modes(session_view_t& view);
std::vector<menu_item_t> android_keys(session_view_t& view);
std::vector<menu_item_t> view_modes(session_view_t& view);
std::vector<menu_item_t> resolution_item(session_view_t& view);
std::vector<menu_item_t> picture_qualities(session_view_t& view);
std::vector<menu_item_t> pointer_modes(session_view_t& view);
std::vector<menu_item_t> pointer_choices(session_view_t& view);
std::vector<menu_item_t> fragment_item(session_view_t& view); // a window for who works on the coding
std::vector<menu_item_t> sound_permission(session_view_t& view);
std::vector<menu_item_t> input_permissions(session_view_t& view);
std::vector<menu_item_t> key_choice(session_view_t& view);

} // namespace app
