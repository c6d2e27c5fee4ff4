#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "actor/timer.h"
#include "actor/wait.h"
#include "ipc/ipc_port.h"
#include "link/connection.h"
#include "net/channel_stream.h"
#include "session/callers.h"
#include "session/host_login.h"
#include "session/records.h"
#include "session/service_process.h"

namespace app {

// A session's road through the service, from the first word to the last, on one fiber:
//
//   frontend or backend  ── local ──  this  ── peer ──  the same object in the other computer's service
//
// It is the viewer's end or the host's, and changes from one to the other when the sides are switched.
// docs/session.md tells the whole story. The code lies in
//
//   service_session.cpp          its life, and what both ends do
//   service_session_host.cpp     who gets in, and the backend
//   service_session_viewer.cpp   the frontend
//   service_session_routes.cpp   the table of all records: who may send which, and when
class service_session_t {
    using session_event_t = local::session_event_t;

public:
    service_session_t(service_process_t& process, callers_t& callers); // on its fiber
    ~service_session_t();
    service_session_t(const service_session_t&) = delete;
    service_session_t& operator=(const service_session_t&) = delete;

    // One of the two, once. Returns when the session is over.
    void connect(const ref_ptr<ipc_port_t>& frontend, const ipc::session_request_t& request);
    void accept(uint32_t call, callers_t::key_t caller); // the number of a vorlix_node::call_msg_t

private:
    enum side_t : uint8_t { viewer = 1, host = 2, both_sides = 3 };
    enum state_t : uint8_t {
        connecting = 1, // the computers, or their services
        waiting = 2,    // for a user
        running = 4,
        closing = 8,
        closed = 16,
        before_end = connecting | waiting | running,
    };

    // A row of the table of records.
    enum class source_t : uint8_t { peer, local };
    struct route_t {
        source_t from;
        uint8_t type;
        uint8_t sides;
        uint8_t states;
        callable_t<void(service_session_t&, const packet_t&)> call;
        void (*add_class)(prot_registry_t&);
    };
    template <class Record>
    static route_t route(source_t from, uint8_t sides, uint8_t states,
                         void (service_session_t::*handler)(const Record&)) {
        return {from,
                Record::packet_info.type,
                sides,
                states,
                [handler](service_session_t& session, const packet_t& record) {
                    (session.*handler)(static_cast<const Record&>(record));
                },
                [](prot_registry_t& records) { records.set<Record>(); }};
    }
    static const std::vector<route_t>& routes();
    static void add_classes(source_t from, prot_registry_t& records);
    static bool is_for_services(std::span<const uint8_t> record); // of the family `peer`

    FIBER_MSG(process_msg_t, (ref_ptr<ipc_port_t>, link), (uint32_t, login_session), (uint32_t, deaths),
              (result_t, why_none));
    FIBER_MSG(restart_msg_t, (bool, will_restart));

    // Its life
    void run();
    void handle(const fiber::msg_t& message);
    void set_state(state_t state, uint32_t patience_ms = 0, result_t when_over = result_timeout);
    void end(result_t result, std::optional<source_t> told_by = {});
    void close();
    void count_as(uint32_t* counter); // one of callers_, or none

    // What both ends do
    void open_line();
    void on_connected();
    void on_record(source_t from, const packet_t& record);
    void on_peer_bytes(const vorlix::blob_msg_t& message);
    void on_line_filling();
    void on_second();
    void start_running();
    void start_local(const ref_ptr<ipc_port_t>& link);
    void drop_local(result_t result);
    void send_route();
    void send_request();
    template <class Record>
    void tell_peer(const Record& record) {
        peer_->write_packet(record, record.channel());
    }
    void tell_peer(peer::notice_kind_t kind, const string_t& user = {},
                   const string_t& password_or_domain = {});
    void tell_peer(peer::restart_step_t step, const blob_t& token = {});
    void tell_local(const packet_t& record);
    void tell_local(session_event_t event) { tell_local(local::event_t(event)); }
    peer::version_record_t own_program() const;
    local::person_t person(uint32_t id, const string_t& address, const string_t& name,
                           const blob_t& picture) const; // as the other one claims to be

    void on_forward(const local::session_forward_t& forward);
    void on_peer_end(const peer::end_t& record) { end(record.result, source_t::peer); }
    void on_local_end(const local::end_t& record);
    void on_command(const local::command_t& command);
    void on_notice(const peer::notice_t& notice);

    // The viewer's end
    void on_welcome(const peer::welcome_t& welcome);
    void on_login_question(const peer::login_question_t& question);
    void on_code_question(const peer::code_question_t& question);
    void on_login_answer(const local::login_answer_t& answer);
    void on_code_answer(const local::code_answer_t& answer);
    void on_remember_login(const peer::remember_login_t& remember);
    void on_accounts(const peer::notice_t& notice);
    void on_terminal_choice(const local::command_t& command);
    void on_version(const peer::version_t& version);
    void on_permission(const peer::permission_t& permission);
    void on_restart(const local::restart_t& restart);
    void on_restart_news(const peer::restart_t& news);
    void begin_switch();
    void become_host(const peer::request_t& request);

    // The host's end
    struct admission_t {
        connection_trace_kind way;
        profile_choice_t profile;
        blob_t salt_and_seed = {};
    };
    void on_request(const peer::request_t& request);
    void welcome(const peer::request_t& request);
    void ask();
    void on_proof(const peer::login_answer_t& answer);
    void on_code(const peer::code_answer_t& answer);
    void on_permissions(const local::permissions_t& permissions);
    bool is_locked_out() const;
    void count_failure();
    void reject(result_t result, std::optional<source_t> told_by = {});
    void ask_for_code(admission_t admission);
    void admit(admission_t admission);
    void stop_asking();
    void trace(connection_trace_kind kind) const;
    void open_backend();
    ref_ptr<process_msg_t> find_backend(uint32_t login_session, uint32_t deaths) const;
    void on_process(const process_msg_t& opened);
    void introduce();
    void send_admission();
    void on_backend_ready(const local::backend_ready_t& ready);
    void on_backend_gone();
    void on_time_over();
    void kill_backend();
    void on_restart_request(const peer::restart_t& request);
    void on_restart_report(bool will_restart);
    void become_viewer();

    log_source_t log_{"session"};
    service_process_t& process_;
    callers_t& callers_;
    const ref_ptr<fiber::fiber_t> fiber_{&fiber::calling_fiber()};

    side_t side_ = viewer;
    state_t state_ = connecting;
    fiber::deadline_t deadline_; // of the state
    result_t when_over_;
    uint32_t* counted_as_ = nullptr;

    ref_ptr<vorlix::connection_t> connection_;
    ref_ptr<vorlix::channel_stream_t> peer_;
    ref_ptr<ipc_port_t> local_; // the frontend or the backend, while there is one
    uint32_t channel_mask_ = 0;
    string_t user_name_ = "-"; // of the user here
    blob_t user_picture_;
    std::array<peer::feature_state_t, 32> features_; // by the codes of peer::permission_t
    bool is_switching_ = false;                      // the viewer waits for the host to become one
    bool was_host_ = false;                          // before the sides were switched
    std::optional<fiber::deadline_t> asked_back_;    // the host's user, who expects a window until then

    // What the process here sends while the line is full.
    uint32_t excess_ = 0;
    bool is_held_ = false;
    bool is_line_full_ = false; // as the process here knows it
    fiber::timer_t second_;

    // The viewer's
    peer::version_record_t host_program_;
    uint32_t silent_seconds_ = 0; // of the line, without a pause

    // The host's
    local::visitor_t visitor_;
    callers_t::key_t caller_{vorlix::remote_t()};
    std::optional<host_login_t> login_;
    uint32_t line_rate_ = 0; // in kilobytes a second, as last measured
    uint32_t rate_age_ = 0;  // in seconds
    uint32_t question_flags_ = 0;
    uint32_t answers_ = 0;
    bool has_failed_ = false;
    fiber::timer_t question_;             // until the backend shows it to the user
    std::optional<admission_t> proven_;   // but for the code
    std::optional<admission_t> admitted_; // whether or not there is a backend yet
    bool waits_for_viewer_ = false;       // a new backend does, until the old picture is cleared

    ref_ptr<fiber::fiber_t> opener_;      // of the process
    uint32_t login_session_ = UINT32_MAX; // the backend's
    uint32_t deaths_ = 0;                 // of backends in that one
    std::optional<permission_profile_t> granted_;
    permission_map_t<peer::feature_state_t> granted_states_;
    blob_t restart_token_;
    bool is_restarting_ = false; // this computer, perhaps: the report hasn't come
};

} // namespace app
