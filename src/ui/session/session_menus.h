#pragma once

#include <vector>

#include "session/session.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/menu.h"

namespace app {

// What the menus of a session's page have done there, beside what they ask of the session itself.
struct page_actions_t {
    callable_t<void()> toggle_full_screen;
    callable_t<void()> adapt_resolution;
    callable_t<void()> take_screenshot;
    callable_t<bool()> has_picture;
    callable_t<void(std::unique_ptr<dialog_t>)> show_dialog;
    callable_t<bool()> has_dialog; // which a menu doesn't replace
};

// The tables of the menus. The session outlives them.
std::vector<menu_item_t> action_menu(session_t& session, const page_actions_t& page,
                                     setting_t<bool>& may_accept);
std::vector<menu_item_t> keyboard_menu(session_t& session);
std::vector<menu_item_t> display_menu(session_t& session, const page_actions_t& page);
std::vector<menu_item_t> permission_menu(session_t& session);

} // namespace app
