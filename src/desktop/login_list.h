#pragma once

#include <optional>

#include "base/processes/login_session.h"
#include "desktop/bus_call.h"

namespace app {

// The two login managers. systemd's is asked first.
constexpr bus_object_t logind{
    "org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager"};
constexpr bus_object_t consolekit{"org.freedesktop.ConsoleKit",
                                  "/org/freedesktop/ConsoleKit/Manager",
                                  "org.freedesktop.ConsoleKit.Manager"};

// The choice among the sessions that a login manager lists.
struct login_list_t {
    enum state_t {
        absent, // there is no login manager
        silent, // there is one, which doesn't answer
        listed,
    } state;

    struct active_t {
        login_session_t session;
        const char* manager;
        string_t path;
        const char* interface;

        bus_object_t object() const { return {manager, path.c_str(), interface}; }
    };
    std::optional<active_t> active = {};
};
bus_task_t<login_list_t> list_logins(bus_thread_t& bus, GDBusConnection* connection); // null: absent

} // namespace app
