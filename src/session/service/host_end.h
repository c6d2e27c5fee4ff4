#pragma once

#include "session/connection_trace.h"
#include "session/service/host_login.h"
#include "session/service/service_end.h"

namespace app {

// The computer that is seen: who gets in, and the backend.
class host_end_t final : public service_end_t {
public:
    host_end_t(service_session_t& session, callers_t::key_t caller);
    ~host_end_t() override;

    // The sides have been switched: this user here has asked for it.
    void take_over(const peer::request_t& request, uint32_t user_id);

private:
    using source_t = service_route_t::source_t;
    FIBER_MSG(screen_msg_t); // somebody else has come to it
    struct admission_t {
        connection_trace_kind way;
        profile_choice_t profile;
        blob_t salt_and_seed = {};
        std::optional<permission_profile_t> by_password = {}; // what that gives him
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
    void tell_welcome(const service_session_t::user_t& user);
    void ask();
    result_t begin_question();
    void stop_asking();

    // What he proves
    void on_proof(const peer::login_answer_t& answer);
    void on_guest_back();
    void on_code(const peer::code_answer_t& answer);
    void on_permissions(const local::permissions_t& permissions);
    bool is_locked_out() const;
    void count_failure();
    void ask_for_code(admission_t admission);
    void admit(admission_t admission);
    void trace(connection_trace_kind kind) const;

    // The backend
    void note_consent(uint32_t user_id, const std::optional<login_session_t>& screen);
    bool may_see(const login_session_t& screen) const;
    void open_backend();
    ref_ptr<process_msg_t> find_backend();
    void on_process(const process_msg_t& opened);
    void on_screen_changed();
    void tell_rights();
    void replace_backend();
    void ask_next_user();
    void enter();
    void introduce();
    void send_admission();
    void on_backend_ready(const local::backend_ready_t& ready);
    void kill_backend();
    void become_viewer();

    const log_source_t& log_{session_.log()};
    service_process_t& process_{session_.process()};
    callers_t& callers_{session_.callers()};
    const callers_t::key_t caller_;
    const retry_tracker_t::time_point_t begin_ = retry_tracker_t::now();

    uint32_t version_ = 0;
    local::visitor_t visitor_; // as the user meets him
    std::optional<host_login_t> login_;
    uint32_t line_rate_ = 0; // in kilobytes a second, as last measured
    uint32_t rate_age_ = 0;  // in seconds
    uint32_t question_flags_ = 0;
    uint32_t answers_ = 0;
    bool has_failed_ = false;
    fiber::timer_t question_;                     // until the backend shows it to the user
    std::optional<admission_t> proven_;           // but for the code
    std::optional<admission_t> admitted_;         // whether or not there is a backend yet
    std::optional<uint32_t> consent_of_;          // the user who has let him in
    string_t name_of_consent_;                    // that user's
    bool is_in_ = false;                          // his window has begun; the next user may still be asked
    bool waits_for_login_ = false;                // though nobody can be asked yet
    bool waits_for_viewer_ = false;               // a new backend does, until the old picture is cleared
    std::optional<fiber::deadline_t> asked_back_; // the user, who expects a window until then

    // Of the backend. While the opener looks for one, they are his.
    ref_ptr<fiber::fiber_t> opener_;
    std::optional<login_session_t> screen_;
    uint32_t deaths_ = 0; // of those at that screen

    const login_session_observer_t follower_;
};

} // namespace app
