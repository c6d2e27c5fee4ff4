#pragma once

#include "ui/accept/parts.h"
#include "ui/session/parts.h"

namespace app {

// Where the two people find the chat: the viewer under a button, who is seen beside his caller.
std::unique_ptr<session_piece_t> chat_button(session_view_t& view);
std::unique_ptr<caller_panel_t> chat_column(config_store_t& settings);

} // namespace app
