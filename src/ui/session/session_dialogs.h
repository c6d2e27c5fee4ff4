#pragma once

#include "session/session.h"
#include "ui/toolkit/dialog.h"

namespace app {

// What a session's user decides before it is done over there.

std::unique_ptr<dialog_t> switch_sides_dialog(session_t& session);
std::unique_ptr<dialog_t> restart_dialog(session_t& session);

} // namespace app
