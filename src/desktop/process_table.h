#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "base/names.h"
#include "base/processes/login_session.h"

namespace app {

// The processes of this computer, as /proc tells them. Reading it takes milliseconds, and longer where there
// are thousands: not in a fiber.

struct process_info_t {
    int32_t pid;
    uint32_t user_id;      // who started it, also where it runs with other rights
    uint64_t start_time;   // in ticks since the system's start; with the number it names one process for ever
    string_t program;      // its path, or its first argument where the path is hidden from us
    string_t command_line; // with spaces between the arguments
};

// Kernel threads are left out, and for others than root what doesn't belong to them may lack its path.
std::vector<process_info_t> list_processes(uint32_t user_id);
std::optional<process_info_t> find_process(int32_t pid);
string_t control_group(int32_t pid); // by which systemd knows its service or login session

using environment_t = std::map<string_t, string_t, std::less<>>;
// Empty where we may not read it, and where the process has meanwhile become another user's.
environment_t process_environment(int32_t pid, uint32_t user_id);

// The number in ":0" or ":0.0". Nothing for a display of another computer, and for a path.
std::optional<uint32_t> local_display(char_view_t display);

// What a program needs that is started for this person, at their screen. DISPLAY is missing where nothing
// tells one: then nothing can be shown. XAUTHORITY always belongs to that DISPLAY. All else is what most of
// the session's programs have.
environment_t login_session_environment(const login_session_t& session);

// Where the session's programs are shown; "" while there are none. logind tells of who logs in, and maybe of
// his display, some time before anything can be shown to him, and before anybody knows his language.
string_t login_session_display(const login_session_t& session);

// What shows its programs. Whoever logs in at a console, and starts X there, keeps a session that isn't X's:
// until then it has none.
enum class display_server_t { none, x11, other };
display_server_t login_session_server(const login_session_t& session);
display_server_t own_server(); // that of this process

} // namespace app
