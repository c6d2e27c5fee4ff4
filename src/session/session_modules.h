#pragma once

#include <memory>

#include "ipc/session_channel.h"
#include "protocol/peer/capabilities.h"
#include "security/permissions.h"
#include "session/shared_desktop.h"
#include "session/shared_screen.h"

namespace app {

// What a permission lets the viewer of one session do here. It belongs to the control thread.
class session_module_t {
public:
    virtual ~session_module_t() = default;

    // Whether the viewer may, and wants to. It is called when that changes, and with false before the module
    // goes.
    virtual void set_active(bool /*on*/) {}
    virtual void on_session_end(result_t /*reason*/) {} // only while it is active
};

// All of it outlives the modules.
struct module_surroundings_t {
    shared_desktop_t& desktop;
    shared_screen_t& screen;
    session_channel_t& peer;
    callable_t<void(permission_id_t)> fail; // it can't begin, or go on; on any thread. The viewer is told.
};

// Null where this computer can't do it: then the feature isn't supported, and the viewer hears so.
using session_modules_t = permission_map_t<std::shared_ptr<session_module_t>>;

// A new feature fills in its row of the table in session_modules.cpp, and brings a class.
session_modules_t make_session_modules(const module_surroundings_t& surroundings);

// What the program can announce, but this computer can't do at this moment.
peer::capability_flags_t missing_capabilities(const session_modules_t& modules);

} // namespace app
