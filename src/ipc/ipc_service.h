#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "actor/port_actor.h"
#include "base/containers/callable.h"
#include "ipc/ipc_port.h"
#include "ipc/service_socket.h"
#include "net/accept_pause.h"

namespace app {

// Who may send a record to the service: a column of ipc_record_table_t.
class ipc_sender_t {
public:
    static constexpr struct anybody_t {
    } anybody{};
    static constexpr struct user_at_screen_t { // and root
    } user_at_screen{};
    static constexpr struct root_t {
    } root{};

    constexpr ipc_sender_t(anybody_t) : kind_(kind_t::anybody) {}
    constexpr ipc_sender_t(user_at_screen_t) : kind_(kind_t::user_at_screen) {}
    constexpr ipc_sender_t(root_t) : kind_(kind_t::root) {}
    constexpr ipc_sender_t(ipc::role_t role) : kind_(kind_t::role), role_(role) {}

private:
    friend class ipc_service_t;
    enum class kind_t : uint8_t { anybody, role, user_at_screen, root };

    kind_t kind_;
    ipc::role_t role_ = ipc::role_t::unknown;
};

// The service's end of all links, and its list of the processes that are there. Towards the fiber that makes
// it:
//
//   accept_msg_t           somebody has connected
//   process_start_msg_t    a process has said who it is
//   process_stop_msg_t     its first link has ended
//
//   if (msg_cast<accept_msg_t>(*message, service))
//       fiber_spawn([this, link = service.accept()] { serve(link); });
//
//   void serve(const ref_ptr<ipc_port_t>& link) {
//       const auto first = service.greet(link);
//       if (const auto request = packet_cast<ipc::session_request_t>(first))
//           ...                                     a session's link
//       else if (first)
//           ...                                     a process; link->records().add<...>(), link->start()
//   }
//
// All of it belongs to the scheduler's thread. It outlives its links.
class ipc_service_t : public fiber::port_actor_t {
public:
    static constexpr uint32_t max_processes = 1024;
    static constexpr uint32_t max_per_user =
        max_processes / 4; // of processes and of links; root has no limit
    // Most processes connect before they read their settings and start their windows, which takes a slow
    // computer its time.
    static constexpr uint32_t first_record_ms = 60000;

    // Whether a login session is this user's. Without it, only the one at the screen is known.
    using owns_session_t = callable_t<bool(uint32_t login_session, uint32_t user_id)>;

    explicit ipc_service_t(service_socket_t& socket, // an open one
                           owns_session_t owns_session = nullptr, uint32_t patience_ms = first_record_ms);
    ~ipc_service_t() override;

    ref_ptr<ipc_port_t> accept(); // one for each accept_msg_t; empty when the caller has gone meanwhile
    // Waits for the first record: a hello_t or a session_request_t. Empty when none comes within a minute,
    // and for who isn't what he claims to be, is a second one where there may be only one, or wants a session
    // without having said hello as a frontend.
    ref_ptr<packet_t> greet(const ref_ptr<ipc_port_t>& link);

    // The launcher tells which processes it has started, as which user, and before it takes note of their
    // end. No other can be a backend.
    void add_child(const process_handle_t& child, uint32_t user_id);
    void remove_child(const process_handle_t& child);

    FIBER_NOTICE(process_start_msg_t, (ipc_process_t, process));
    FIBER_NOTICE(process_stop_msg_t, (ipc_process_t, process));

    // The first links of all processes, in the order in which they said hello.
    const std::vector<ipc_port_t*>& processes() const { return processes_; }
    // By their user: windows don't know at whose screen they are, and that may change while they are open.
    static constexpr uint32_t any_user = UINT32_MAX;
    ipc_port_t* find(ipc::role_t role, uint32_t user_id = any_user) const;
    ipc_port_t* find(const process_handle_t& process) const;

    bool may_send(const ipc_process_t& process, ipc_sender_t who) const;

private:
    FIBER_MSG(child_msg_t);

    struct caller_t { // who has connected
        fd_handle_t socket;
        ipc_process_t process;
        std::shared_ptr<ipc_port_t::user_t> user;
    };

    void on_connect();
    std::shared_ptr<ipc_port_t::user_t> user_of(uint32_t user_id);
    bool admit(ipc_port_t& link, const ipc::hello_t& hello, fiber::deadline_t deadline);
    bool may_be(const ipc_process_t& process) const;
    bool wait_for_child(const ipc_process_t& process, fiber::deadline_t deadline);
    bool has_place(const ipc_process_t& process);
    void leave(ipc_port_t& link);

    log_source_t log_{"ipc service"};
    service_socket_t& socket_;
    const owns_session_t owns_session_;
    const uint32_t patience_ms_;
    vorlix::accept_pause_t pause_;
    std::deque<caller_t> callers_;
    std::map<uint32_t, std::weak_ptr<ipc_port_t::user_t>> users_;
    std::vector<ipc_port_t*> processes_;
    std::map<int32_t, uint32_t> children_; // and their users
    std::vector<ref_ptr<fiber::fiber_t>> waiting_for_child_;
};

} // namespace app
