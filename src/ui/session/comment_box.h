#pragma once

#include "ui/session/session_view.h"

namespace app {

// Room for a comment on the session that has just ended. It is sent when the dialog goes. Null where the
// relay doesn't know the session, or the user doesn't want to be asked.
std::unique_ptr<widget_t> comment_box(session_view_t& view);

} // namespace app
