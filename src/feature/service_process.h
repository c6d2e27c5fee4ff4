#pragma once

#include <cstdint>

#include "actor/wait.h"
#include "base/processes/login_session.h"
#include "base/threads/dispatcher.h"
#include "config/store.h"
#include "ipc/ipc_service.h"
#include "link/node.h"

namespace app {

class service_line_t;
class service_feature_t;
using service_feature_maker_t = callable_t<std::unique_ptr<service_feature_t>(service_line_t&)>;
using service_feature_list_t = std::vector<service_feature_maker_t>;

struct program_update_t {
    string_t path;
    uint64_t build = 0;
};

// What a session needs of the service in which it runs. The program's is app_controller_t; a test brings one
// of its own.
//
// All of it belongs to the scheduler's thread, and outlives the sessions.
class service_process_t {
public:
    virtual ~service_process_t() = default;

    virtual bool is_system_wide() const = 0; // else it is a user's own, and ends with their last window
    virtual config_store_t&
    settings() = 0; // to see them safe: fiber_run_on(disk(), ... settings().save(...))
    virtual vorlix::vorlix_node& node() = 0;
    virtual ipc_service_t& processes() = 0;               // all that have said hello
    virtual const service_feature_list_t& features() = 0; // of each session

    // Threads for fiber_run_on().
    virtual dispatcher_t& disk() = 0;    // the one that saves the settings
    virtual dispatcher_t& workers() = 0; // for all else that may take long: /proc, files, programs

    // A new link to a process at this login session's screen, for one session: it speaks `local`, and the
    // caller starts it. Empty when there is none in time, or the fiber is to end.
    //
    // The backend of a login session serves all sessions there. Where none runs it is started.
    virtual ref_ptr<ipc_port_t> open_backend(const login_session_t& screen, fiber::deadline_t deadline) = 0;
    // A new window that takes over a session whose sides are switched: a frontend with `--accept`. Unless the
    // user there has asked for it, it leaves him the keyboard.
    virtual ref_ptr<ipc_port_t> open_window(const login_session_t& screen, bool is_asked_for,
                                            fiber::deadline_t deadline) = 0;

    // Starts this program at that screen, in another role and with its user's rights. Only the calling fiber
    // waits.
    virtual void start_program(const login_session_t& screen, const string_array_t& arguments) = 0;

    // Has this computer restarted: by its own right, or only where the user of that process may have it done.
    // The report tells whether it will, and comes on any thread.
    virtual void restart_computer(const std::optional<ipc_process_t>& asking,
                                  callable_t<void(bool)> report) = 0;

    // Ends the service in order. Then the program in this file takes its place, if it shows that it can.
    virtual void replace_program(const program_update_t& update) = 0;

    // For which a session waits for its process. One that needs longer hangs.
    virtual uint32_t patience_ms() const { return 55000; }
};

// Whose desktop this service shows. A user's own has only that user's, whoever sits at the screen.
std::optional<login_session_t> screen_here(const service_process_t& process);

} // namespace app
