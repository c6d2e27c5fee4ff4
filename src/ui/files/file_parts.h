#pragma once

#include "ui/accept/parts.h"
#include "ui/session/parts.h"

namespace app {

// Where the two people find the files: the viewer on a page of its own, who is seen beside his caller.
std::unique_ptr<session_panel_t> file_page(session_view_t& view);
std::unique_ptr<caller_panel_t> file_column(config_store_t& settings);

std::unique_ptr<session_piece_t> clipboard_icon(session_view_t& view); // the other computer's copied files

} // namespace app
