#pragma once

#include <cstdint>
#include <optional>

#include "base/containers/callable.h"
#include "base/text/string.h"

namespace base {

// A person at the screen of this computer, as the login manager tells it.
struct login_session_t {
    uint32_t number; // only to compare: another number is another session
    uint32_t user_id;
    string_t display = {}; // ":0"; the desktop's processes know it where this is empty
    string_t seat = {};    // seat, id and the user's name are the login manager's; only logind has them
    string_t id = {};
    bool is_x11 = true;
    bool is_login_screen = false;
    string_t user_name = {}; // the number of an account that is deleted may soon be another one's

    friend bool operator==(const login_session_t&, const login_session_t&) = default;
};

// Who sits at the screen now. None means nobody: then nobody has their rights, and nothing is started for
// them. It is one whole answer, so whoever needs two of its fields asks once. Any thread may ask, and never
// waits.
//
// desktop/login_manager.h keeps it current. In a process without that, and on a computer without a login
// manager, it is the process's own user.
std::optional<login_session_t> active_login_session();

login_session_t own_login_session();
void login_session_set(std::optional<login_session_t> session);

// Is called after each change, on the thread that learnt of it: it posts, and never waits. When the observer
// has gone, no call is running.
class login_session_observer_t {
public:
    explicit login_session_observer_t(callable_t<void()> changed);
    ~login_session_observer_t();
    login_session_observer_t(const login_session_observer_t&) = delete;
    login_session_observer_t& operator=(const login_session_observer_t&) = delete;

private:
    friend void login_session_set(std::optional<login_session_t> session);
    const callable_t<void()> changed_;
};

} // namespace base
