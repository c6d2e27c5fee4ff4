#pragma once

#include "ui/session/parts.h"

namespace app {

// How a viewer draws on the other screen: a button opens the tools, which stand beside the picture.
std::unique_ptr<session_piece_t> whiteboard_button(session_view_t& view);
std::unique_ptr<session_piece_t> whiteboard_tools(session_view_t& view);

} // namespace app
