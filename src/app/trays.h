#pragma once

#include <atomic>
#include <compare>
#include <map>
#include <set>

#include "app/backends.h"
#include "ipc/record_table.h"

namespace app {

// Which desktops have the program's icon: each with a window or a backend, and in the computer's installation
// that of whoever is at the screen. No login screen has one.
//
// Where it is missing it is started: at the service's start, when another user comes to the screen, when such
// a process says hello, and when a tray has ended that nobody has quit. It belongs to the service's fiber.
class trays_t {
public:
    trays_t(bool is_system_wide, dispatcher_t& workers, ipc_service_t& processes, backends_t& backends,
            ipc_record_table_t& table);
    ~trays_t();

    // For the fiber of a process that has said hello: false for the second tray of a desktop.
    bool admit(const ipc_process_t& process);
    void on_stop(const ipc_process_t& process);

private:
    FIBER_MSG(look_msg_t);

    struct desktop_t { // one user may have several, as with VNC
        uint32_t user_id;
        uint32_t display;

        friend auto operator<=>(const desktop_t&, const desktop_t&) = default;
    };
    struct process_t {
        ipc_process_t process;
        desktop_t desktop;
    };

    void run();
    void look_soon();
    bool look();                                                        // false where one is still to come
    std::optional<desktop_t> desktop_at(const login_session_t& screen); // nothing while there is none
    bool has_tray(const desktop_t& desktop) const;
    void quit(const ipc_port_t& tray);

    const bool is_system_wide_;
    dispatcher_t& workers_;
    ipc_service_t& processes_;
    backends_t& backends_;
    std::map<int32_t, process_t> here_; // trays, and those that want one
    std::map<desktop_t, process_handle_t> started_;
    std::set<desktop_t> unwanted_;       // their users have quit the icon
    std::optional<uint32_t> last_login_; // the number of the login session that a user had at the screen last
    std::atomic<bool> is_asked_ = false;
    const ref_ptr<fiber::fiber_t> fiber_;
    std::optional<login_session_observer_t> observer_;
};

} // namespace app
