#pragma once

#include "base/errors/result.h"
#include "base/names.h"

namespace app {

class accept_session_t;

// What the sessions of a backend want of the window in which their viewers meet the local user. All calls
// come on the thread of the windows, one after the other, and may call the session.
class accept_window_t {
public:
    virtual ~accept_window_t() = default;

    // Somebody wants in, or is let in by himself: the session's state tells which.
    virtual void add_session(accept_session_t& session) = 0;
    // What accept_session_t::status() answers has changed.
    virtual void update_session(accept_session_t& session) = 0;
    // It is over, and goes when this returns. Its page may stay, and tell why.
    virtual void remove_session(accept_session_t& session, result_t reason) = 0;

    // The backend lives on for them. After the last one, the window calls backend_runner_t::end_if_unused().
    virtual bool has_pages() const = 0;
};

} // namespace app
