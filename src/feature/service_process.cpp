#include "feature/service_process.h"

namespace app {

std::optional<login_session_t> screen_here(const service_process_t& process) {
    const auto at_screen = active_login_session();
    if (process.is_system_wide())
        return at_screen;
    login_session_t own = own_login_session(); // as with VNC, where somebody else or nobody is at the screen
    own.is_x11 = !at_screen || at_screen->user_id != own.user_id || at_screen->is_x11;
    return own;
}

} // namespace app
