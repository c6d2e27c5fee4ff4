#pragma once

#include "session/connection_trace.h"
#include "session/host_login.h"
#include "session/service_end.h"

namespace app {

// The computer that is seen: who gets in, and the backend.
class host_end_t final : public service_end_t {
public:
    host_end_t(service_session_t& session, callers_t::key_t caller);
    ~host_end_t() override;

    // The sides have been switched: this one's user has asked for it.
    void take_over(const peer::request_t& request);

private:
    using source_t = service_route_t::source_t;
    struct admission_t {
        connection_trace_kind way;
        profile_choice_t profile;
        blob_t salt_and_seed = {};
    };

    session_side_t side() const override { return session_side_t::host; }
    std::vector<service_route_t> routes() override;
    void on_connected() override;
    bool on_notice(const peer::notice_t& notice) override;
    bool on_notice(const local::notice_t& notice) override;
    void on_local_end(const local::end_t& end) override;
    void on_local_gone() override;
    void on_time_over() override;
    void on_second() override;
    bool is_line_stuck() const override;
    bool handle(const fiber::msg_t& message) override;
    void on_closing() override { stop_asking(); }
    void on_closed() override;

    // Who asks
    void on_request(const peer::request_t& request);
    void report_refusal(result_t result);
    void welcome(const peer::request_t& request);
    void ask();
    void stop_asking();

    // What he proves
    void on_proof(const peer::login_answer_t& answer);
    void on_code(const peer::code_answer_t& answer);
    void on_permissions(const local::permissions_t& permissions);
    bool is_locked_out() const;
    void count_failure();
    void reject(result_t result, std::optional<source_t> told_by = {});
    void ask_for_code(admission_t admission);
    void admit(admission_t admission);
    void trace(connection_trace_kind kind) const;

    // The backend
    void open_backend();
    ref_ptr<process_msg_t> find_backend(uint32_t login_session, uint32_t deaths) const;
    void on_process(const process_msg_t& opened);
    void introduce();
    void send_admission();
    void on_backend_ready(const local::backend_ready_t& ready);
    void kill_backend();
    void become_viewer();

    const log_source_t log_{"host's session"};
    service_process_t& process_{session_.process()};
    callers_t& callers_{session_.callers()};
    const callers_t::key_t caller_;

    local::visitor_t visitor_;
    std::optional<host_login_t> login_;
    uint32_t line_rate_ = 0; // in kilobytes a second, as last measured
    uint32_t rate_age_ = 0;  // in seconds
    uint32_t question_flags_ = 0;
    uint32_t answers_ = 0;
    bool has_failed_ = false;
    fiber::timer_t question_;                     // until the backend shows it to the user
    std::optional<admission_t> proven_;           // but for the code
    std::optional<admission_t> admitted_;         // whether or not there is a backend yet
    bool waits_for_viewer_ = false;               // a new backend does, until the old picture is cleared
    std::optional<fiber::deadline_t> asked_back_; // the user, who expects a window until then

    ref_ptr<fiber::fiber_t> opener_;      // of the process
    uint32_t login_session_ = UINT32_MAX; // the backend's
    uint32_t deaths_ = 0;                 // of backends in that one
};

} // namespace app
