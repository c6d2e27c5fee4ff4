#pragma once

#include <cstdint>
#include <optional>

#include "base/names.h"
#include "base/system/geometry.h"
#include "display/cursor_shape.h"
#include "display/remote_picture.h"
#include "feature/session_feature.h"

namespace app {

// How far a session is, as its window shows it.
enum class connection_state_t : uint32_t {
    connecting = 1,
    running = 4,          // the screen is there: no dialog
    waiting_for_user = 5, // over there, who may accept
    closed = 6,           // with the reason
    restarting = 7,       // the other computer does; the session comes back by itself
    waiting_for_image = 8,
};

// What a session wants of its window. All calls come on the thread of the windows, one after the other, and
// may call the session. After session_t::end(), or once the session is gone, none comes any more.
class session_window_t {
public:
    virtual ~session_window_t() = default;

    // Each of these takes the place of the dialog that was there. Only a notice that passes waits while the
    // user writes in his own.
    virtual void show_connection_state(connection_state_t state, result_t reason) = 0;
    virtual void show_notice(const session_notice_t& notice) = 0;
    // Answered by session_t::submit_password() and submit_two_factor_code(). `flags` are those of
    // peer::login_question_t: whether the user over there may accept, too.
    virtual void show_password_dialog(bool may_remember, uint32_t flags) = 0;
    virtual void show_two_factor_dialog() = 0;
    // Whether there is a dialog now: it may be the user's own, with what he has just typed.
    virtual bool is_covered() const { return false; }

    // The screen, as view_port_t takes it. A picture comes whenever it has changed; null: the monitor has
    // none.
    virtual void show_monitors(const array_t<peer::monitor_info_t>& monitors) = 0;
    virtual void show_picture(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) = 0;
    virtual void clear_pictures() = 0;
    virtual void set_pointer_shape(const ref_ptr<cursor_shape_t>& shape) = 0;
    // `is_idle`: the user there has left his devices alone for a moment.
    virtual void set_pointer_place(std::optional<point_t> in_picture, bool is_idle) = 0;

    // What session_t answers has changed: who is there, permissions, route, settings, the monitor in use.
    virtual void update_status() = 0;

    // The active window there has moved to it, and the user wants to see that.
    virtual void follow_monitor(uint8_t monitor) = 0;

    virtual void set_fullscreen(bool on) = 0;
    virtual void close() = 0; // the sides have been switched: this computer is seen now
};

} // namespace app
