#pragma once

#include <map>
#include <vector>

#include "actor/fiber.h"
#include "app/process_launcher.h"
#include "feature/records.h"
#include "session/service/service_records.h"

namespace app {

// The backends of all login sessions, and the windows that take over a session whose sides are switched: who
// runs, who hangs, and what a killed one has left behind. It belongs to the service's fiber.
class backends_t {
public:
    backends_t(const installation_t& installation, dispatcher_t& workers, ipc_service_t& processes);
    ~backends_t();

    // A new link to a process at that screen, for one session: see service_process_t. Only the calling fiber
    // waits.
    ref_ptr<ipc_port_t> open(const login_session_t& screen, fiber::deadline_t deadline);
    ref_ptr<ipc_port_t> open_window(const login_session_t& screen, bool is_asked_for,
                                    fiber::deadline_t deadline);

    // Any other role of this program.
    process_handle_t start(const login_session_t& screen, const string_array_t& arguments) {
        return launcher_.start(screen, arguments);
    }
    process_handle_t start_beside(const ipc_process_t& process, const string_array_t& arguments) {
        return launcher_.start_beside(process, arguments);
    }

    // What one has taken from the local user, and its sign of life.
    void on_sign(const ipc_process_t& from, const ipc::blocked_devices_t& blocked);
    // Processes have come or gone. True for a message of its own, which says the same.
    void on_processes_changed();
    bool handle(const fiber::msg_t& message);

    const process_launcher_t& launcher() const { return launcher_; }

private:
    FIBER_MSG(changed_msg_t);

    struct backend_t {
        enum class state_t { runs, has_crashed, is_cleaned_up_after };

        login_session_t screen;
        process_handle_t process = {}; // none while it is being started
        state_t state = state_t::runs;
        array_t<uint32_t> blocked_devices = {};
        bool has_taken_any = false; // from the local user
        uint32_t silent_ms = 0;
    };

    process_handle_t start_uninvited(const login_session_t& screen);
    void on_end(int32_t pid, int status);
    void clean_up_after(backend_t& backend);
    void watch();
    ref_ptr<ipc_port_t> open_link(process_handle_t process, fiber::deadline_t deadline);
    bool wait_for_processes(fiber::deadline_t deadline); // until some have come or gone
    void tell_change() { fiber_->post(make_ref<changed_msg_t>()); }

    const ref_ptr<fiber::fiber_t> fiber_{&fiber::calling_fiber()};
    ipc_service_t& processes_;
    process_launcher_t launcher_;
    std::map<uint32_t, backend_t> backends_;  // by their login session's number
    std::vector<process_handle_t> uninvited_; // windows that nobody here has asked for
    uint32_t starting_ = 0;                   // of them, without a process yet
    bool is_watching_ = false;
    std::vector<ref_ptr<fiber::fiber_t>> waiting_; // for processes
};

} // namespace app
