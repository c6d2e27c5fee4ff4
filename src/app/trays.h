#pragma once

#include <atomic>

#include "app/backends.h"
#include "ipc/record_table.h"

namespace app {

// Which desktops have the program's icon:
//
//   of the computer's service      that of whoever is at the screen, but no login screen
//   of a user's own                his, while a window or a backend is there
//
// Where it is missing it is started: at the service's start, when another user comes to the screen, when a
// process of another role says hello, and when a tray has ended that nobody has quit. It belongs to the
// service's fiber.
class trays_t {
public:
    trays_t(bool is_system_wide, ipc_service_t& processes, backends_t& backends, ipc_record_table_t& table);
    ~trays_t();

    void on_start(const ipc_process_t& process);
    void on_stop(const ipc_process_t& process);

private:
    FIBER_MSG(look_msg_t);

    void run();
    void look_soon();
    void look();
    std::optional<login_session_t> screen() const; // that shall have an icon
    void quit(const ipc_port_t& tray);

    const bool is_system_wide_;
    ipc_service_t& processes_;
    backends_t& backends_;
    process_handle_t started_;
    std::optional<login_session_t> unwanted_; // its user has quit the icon
    std::atomic<bool> is_asked_ = false;
    const ref_ptr<fiber::fiber_t> fiber_;
    std::optional<login_session_observer_t> observer_;
};

} // namespace app
