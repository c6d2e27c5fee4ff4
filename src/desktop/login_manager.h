#pragma once

#include "base/containers/callable.h"
#include "base/names.h"

namespace app {

class bus_thread_t;

// Keeps active_login_session() current, for as long as the thread runs. Returns when the answer is known,
// which takes milliseconds; when the login manager doesn't answer, after two seconds, and until then there is
// nobody.
void follow_login_sessions(bus_thread_t& bus);

// Whether logind or ConsoleKit answers, so that a user can be locked out. Any thread, at once.
bool has_login_manager();

// Whether it says that this process may restart the computer. Any thread, at once.
bool can_restart_computer();

// Asks the login manager to restart the computer. The report tells whether it will.
void restart_computer(bus_thread_t& bus, callable_t<void(bool)> report);

} // namespace app
