#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "app/features.h"
#include "app/roles.h"
#include "app/screen_claim.h"
#include "app/service_client.h"
#include "base/threads/msg_loop.h"
#include "base/threads/msg_port.h"
#include "session/host/accept_session.h"

namespace app {

// A backend: the process in a user's desktop through which others see and use it. It has a session for each
// of them, and lives while it has one, or its window a page.
//
//   gtk_thread_t ui;
//   backend_runner_t runner(start, role, ui, [&] { ui.quit(); });
//   callers_window_t window({.settings = runner.settings(), ...});
//   if (runner.start(&window))
//       ui.run();
//
// Everything here is for the thread of the windows.
class backend_runner_t {
public:
    // Raises an exception_t where there is no service, or no display. `on_unused` is called once there.
    backend_runner_t(const process_start_t& start, const role_t& role, dispatcher_t& ui,
                     callable_t<void()> on_unused, bool may_be_dark = dark_screen_t::is_useful());
    ~backend_runner_t(); // with all sessions

    // False when the service doesn't want this process. Without a window nobody is asked.
    [[nodiscard]] bool start(accept_window_t* window);

    void end_sessions();  // and then itself
    void end_if_unused(); // the window has closed its last page

    config_store_t& settings() { return store_; }
    shared_desktop_t& desktop() { return *desktop_; }

private:
    void accept_links();
    void end_if_replaced();
    void give_sign();
    void look_for_common(); // while its service is the user's own
    void on_session_end(accept_session_t& session);

    const log_source_t log_{"backend"};
    const installation_t& installation_;
    dispatcher_t& ui_thread_;
    const callable_t<void()> on_unused_;
    msg_loop_t disk_; // saves the settings
    config_store_t store_;
    worker_pool_t pool_;
    std::unique_ptr<service_client_t> service_;
    std::unique_ptr<shared_desktop_t> desktop_;
    std::unique_ptr<screen_claim_t> claim_;
    feature_list_t features_;
    accept_window_t* window_ = nullptr;
    std::vector<std::unique_ptr<accept_session_t>> sessions_;
    bool is_ending_ = false;
    bool is_service_gone_ = false;
    bool has_lost_screen_ = false;          // to a newer backend
    std::atomic<bool> is_outdated_ = false; // there is a better service by now
    msg_port_t ui_;
    msg_port_t control_;
    posix_timer_t patience_;
    posix_timer_t next_sign_;
};

// A backend whose window needs no toolkit, such as that of a test. Its thread runs.
int run_backend_with(const process_start_t& start, const role_t& role, dispatcher_t& ui,
                     accept_window_t* window, bool may_be_dark = dark_screen_t::is_useful());

} // namespace app
