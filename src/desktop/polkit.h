#pragma once

#include "base/containers/callable.h"
#include "base/text/string.h"
#include "desktop/process_table.h"

namespace app {

class bus_thread_t;

enum class polkit_answer_t {
    allowed,
    refused,
    missing, // no polkit answers, or the user's desktop has nothing that could ask for a password
};

// Has polkit decide, in the service, whether a process may run a program as the administrator. The user may
// be asked for a password, so the report can take minutes.
//
// The process is the one that wants it, by find_process() with the number that the kernel tells of its
// connection, and never one that a message names. It must still have that connection's user: numbers are used
// again.
void ask_polkit(bus_thread_t& bus, const process_info_t& process, const string_t& program,
                callable_t<void(polkit_answer_t)> report);

// The same for one of polkit's own actions, as restarting the computer.
constexpr const char* restart_action = "org.freedesktop.login1.reboot";
void ask_polkit_about(bus_thread_t& bus, const process_info_t& process, const string_t& action,
                      callable_t<void(polkit_answer_t)> report);

} // namespace app
