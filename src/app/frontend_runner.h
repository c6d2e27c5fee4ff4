#pragma once

#include <memory>
#include <optional>
#include <stop_token>

#include "app/features.h"
#include "app/roles.h"
#include "app/service_client.h"
#include "base/threads/msg_loop.h"
#include "base/threads/msg_port.h"
#include "display/x_dispatcher.h"
#include "ipc/lasting_sender.h"
#include "roster/identity_reporter.h"
#include "services/account.h"
#include "services/found_proxies.h"
#include "services/invitations.h"
#include "session/viewer/session.h"

namespace app {

// What the windows hear of the service, on their thread.
class service_listener_t {
public:
    virtual ~service_listener_t() = default;

    // False: none can be had. It is looked for again by itself, and by the next call at once.
    virtual void on_service(bool is_there) = 0;
    // It belongs to another installation than the settings that this process has read, or to a newer program,
    // after an update: start that in place of this one. It goes on with the call that has found this out.
    virtual void on_other_installation(bool is_called) = 0;
    // Now, and after each change. Null when the service goes, which is looked for again by itself.
    virtual void on_network(const ref_ptr<ipc::network_state_t>& state) = 0;
    // The other computer has switched sides: a session_t with this link shows it.
    virtual void on_session(link_end_t link) = 0;
    virtual void on_invitations() {} // one has come, or is over
};

// What all windows of a frontend share: its threads, its settings, and the service.
//
//   gtk_thread_t ui;
//   frontend_runner_t runner(start, role, ui, listener);           // the settings can be used
//   runner.start();                                                // finds the service, or starts one
//   session_t session(runner.surroundings(), window, {address});   // at once: it waits for that
//   ui.run();
class frontend_runner_t {
public:
    // Raises construct_exception_t without settings, x11_exception_t without a display.
    frontend_runner_t(const process_start_t& start, const role_t& role, dispatcher_t& ui,
                      service_listener_t& listener);
    ~frontend_runner_t(); // after all sessions

    void start();

    config_store_t& settings() { return store_; }
    worker_pool_t& pool() { return pool_; }
    x_dispatcher_t& x11() { return x11_; }
    session_t::surroundings_t surroundings();

    lasting_sender_t& service() { return lasting_; } // outlives each of them

    // For the thread of the windows.
    invitations_t& invitations() { return *invitations_; }

private:
    // On the thread "service": until there is one, it may take a minute
    void find(bool is_called = false);
    void find_later(); // there is none
    link_end_t wait_for_service(bool is_called);
    void look_for_common(); // while there is only the user's own

    void add_handlers(service_client_t& service);
    void tell(callable_t<void(service_listener_t&)> call);

    const log_source_t log_{"frontend"};
    installation_t& installation_;
    dispatcher_t& ui_thread_;
    service_listener_t& listener_;
    msg_loop_t disk_; // saves the settings
    config_store_t store_;
    bool has_system_settings_ = false;
    bool takes_over_; // a session, of the service that has started this process
    std::stop_source ending_;
    x_dispatcher_t x11_;
    worker_pool_t pool_;
    msg_loop_t finder_;
    feature_list_t features_;
    lasting_sender_t lasting_;
    std::optional<identity_reporter_t> identity_;
    std::optional<proxy_reporter_t> proxies_;
    std::unique_ptr<service_client_t> service_; // only for "service", as the next one
    uint32_t pause_ms_ = 0;                     // before it is looked for again
    std::optional<account_t> account_;          // keeps him signed in at each new service
    std::optional<invitations_t> invitations_;
    msg_port_t ui_;
    msg_port_t finding_;
    msg_port_t workers_;
};

} // namespace app
