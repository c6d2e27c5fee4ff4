#pragma once

#include "ui/session/session_view.h"

namespace app {

std::unique_ptr<session_piece_t> privacy_icon(session_view_t& view); // the other computer's monitors are dark
std::unique_ptr<session_piece_t> load_icons(session_view_t& view);   // its network or disk is busy
std::unique_ptr<session_piece_t> refusal_text(session_view_t& view); // why keys and clicks don't arrive
std::unique_ptr<session_piece_t> line_icon(session_view_t& view);    // how both are connected

} // namespace app
