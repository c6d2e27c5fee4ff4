#pragma once

#include "ui/session/session_view.h"

namespace app {

// The relay's messages in a session: one in place of the screen, some time after its beginning, and one below
// the words at its end.
std::unique_ptr<session_piece_t> message_in_session(session_view_t& view);
std::unique_ptr<widget_t> message_at_end(session_view_t& view);

} // namespace app
