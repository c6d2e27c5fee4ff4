#pragma once

#include <span>

#include "ui/session/session_view.h"

namespace app {

// What a session's page is made of, beside the screen. A subject adds its parts by a row in parts.cpp, in the
// place where they are to stand, and has all else in its own folder. A function may give nothing where the
// session can't have it.
struct session_parts_t {
    using piece_t = std::unique_ptr<session_piece_t> (*)(session_view_t&);
    using panel_t = std::unique_ptr<session_panel_t> (*)(session_view_t&);
    using items_t = std::vector<menu_item_t> (*)(session_view_t&);
    using farewell_t = std::unique_ptr<widget_t> (*)(session_view_t&);

    std::span<const piece_t> status = {};      // pictures in the address field
    std::span<const piece_t> tools = {};       // buttons beside it
    std::span<const panel_t> panels = {};      // in place of the screen
    std::span<const piece_t> strips = {};      // beside it; each shows and hides itself
    std::span<const piece_t> below = {};       // it
    std::span<const farewell_t> farewell = {}; // in the dialog that tells how the session has ended

    // The menus of four of the buttons
    std::span<const items_t> actions = {}, keyboard = {}, display = {}, permissions = {};
};
const session_parts_t& parts_of(session_view_t& view); // a recording has its own

} // namespace app
