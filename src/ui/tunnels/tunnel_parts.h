#pragma once

#include "ui/session/session_view.h"

namespace app {

// What tunnels and VPN add to a session's page.
std::vector<menu_item_t> tunnel_item(session_view_t& view);
std::vector<menu_item_t> vpn_item(session_view_t& view);
std::unique_ptr<session_piece_t> tunnel_question(session_view_t& view); // about rules that can't run
std::unique_ptr<session_panel_t> vpn_panel(session_view_t& view);

} // namespace app
