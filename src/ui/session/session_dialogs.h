#pragma once

#include "session/viewer/session.h"
#include "session/viewer/viewer_features.h"
#include "ui/toolkit/dialog.h"

namespace app {

// What a session's user decides before it is done over there.

std::unique_ptr<dialog_t> elevation_dialog(elevation_t& elevation);
std::unique_ptr<dialog_t> switch_sides_dialog(session_t& session);
std::unique_ptr<dialog_t> restart_dialog(session_t& session);

// Which of those who have a login session there he wants to see; asked before he is in. Who doesn't choose
// leaves the session.
std::unique_ptr<dialog_t> terminal_dialog(user_choice_t& choice, callable_t<void()> canceled);

} // namespace app
