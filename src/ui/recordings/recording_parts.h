#pragma once

#include "ui/session/session_view.h"

namespace app {

// For the page of a session
std::unique_ptr<session_piece_t> recording_button(session_view_t& view); // starts a recording, and ends it

// And for that of a recording: a picture for its state, the line of its time, and what else a player has.
std::unique_ptr<session_piece_t> player_icon(session_view_t& view);
std::unique_ptr<session_piece_t> player_controls(session_view_t& view);

} // namespace app
