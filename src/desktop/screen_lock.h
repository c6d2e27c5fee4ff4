#pragma once

#include "base/containers/callable.h"
#include "base/names.h"

namespace app {

class bus_thread_t;

// Locks the screen of this process's user: by the screen saver of their desktop, else by the login manager.
// The report tells whether it is locked now. A screen saver that doesn't answer gets two seconds for each
// question.
void lock_screen(bus_thread_t& bus, callable_t<void(bool)> report);

// Asks the desktop itself to keep its screen saver away, until the returned function is called. It forgets
// that when the asker's connection ends, also that of a killed process.
callable_t<void()> hold_screen_saver(bus_thread_t& bus);

} // namespace app
