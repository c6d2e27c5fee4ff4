#pragma once

#include "session/service/service_end.h"

namespace app {

// The computer that sees: it carries the login between its user's window and the host.
class viewer_end_t final : public service_end_t {
public:
    explicit viewer_end_t(service_session_t& session, bool was_host = false);
    ~viewer_end_t() override;

    // The sides have been switched: a window that takes over.
    void open_window(const login_session_t& screen, bool is_asked_for);

private:
    session_side_t side() const override { return session_side_t::viewer; }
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

    bool is_too_much();  // of what the host says
    void send_request(); // the first record
    void on_welcome(const peer::welcome_t& welcome);
    void on_login_question(const peer::login_question_t& question);
    void on_login_answer(const local::login_answer_t& answer);
    void on_code_answer(const local::code_answer_t& answer);
    void on_version(const peer::version_t& version);
    void begin_switch();
    void become_host(const peer::request_t& request);

    const log_source_t& log_{session_.log()};
    const bool was_host_;            // before the sides were switched
    bool is_switching_ = false;      // it waits for the host to become the viewer
    local::host_t known_;            // for the window, as the next one
    local::session_start_t start_;   // when the user is in
    uint32_t words_ = 0;             // of the host, in this second, or before the viewer is in
    uint32_t silent_seconds_ = 0;    // of the line, without a pause
    ref_ptr<fiber::fiber_t> opener_; // of the window
};

bool can_switch_sides(const peer::version_record_t& program);

} // namespace app
