#include "session/service/service_restart.h"

#include "actor/run_on.h"
#include "base/crypto/secrets.h"
#include "base/system/clocks.h"
#include "desktop/login_manager.h"
#include "session/records.h"
#include "session/service/restart_tokens.h"

namespace app {

namespace {

using step_t = peer::restart_step_t;
using kind_t = profile_choice_t::kind_t;

constexpr uint32_t report_ms = 60000; // of the restart

constexpr uint32_t most_unread_answers = 1000; // by a viewer who asks on
constexpr uint32_t most_answers = 3;           // to a question
constexpr uint32_t longest_token = 1024;       // which the viewer's settings keep

// Passes the questions of the window here on, and the answers back.
class viewer_restart_t final : public service_feature_t {
public:
    explicit viewer_restart_t(service_line_t& line) : line_(line) {}
    std::vector<service_route_t> routes() override {
        return {from_local(this, &viewer_restart_t::on_question),
                from_peer(this, &viewer_restart_t::on_answer)};
    }

private:
    void on_question(const local::restart_t& question) {
        if (question.step != step_t::give_token && question.step != step_t::restart &&
            question.step != step_t::force_restart && question.step != step_t::forget_token)
            return;
        if (question.step != step_t::forget_token)
            answers_left_ = most_answers;
        peer::restart_t passed;
        passed.step = question.step;
        line_.tell_peer(passed);
    }
    void on_answer(const peer::restart_t& answer) {
        if (answers_left_ == 0 || answer.token.size() > longest_token)
            return;
        --answers_left_;
        if (answer.step == step_t::token) {
            local::keep_token_t token;
            token.kind = peer::login_kind_t::restart;
            token.token = answer.token;
            line_.tell_local(token);
        } else if (answer.step == step_t::restarts || answer.step == step_t::not_allowed ||
                   answer.step == step_t::failed) {
            line_.tell_local(local::restart_t(answer.step));
        } else if (answer.step == step_t::no_way_back) {
            line_.tell_local(local::restart_t(step_t::failed));
        }
    }

    service_line_t& line_;
    uint32_t answers_left_ = 0; // a host could say it for ever, and each one is stored, or answered
};

class host_restart_t final : public service_feature_t {
public:
    explicit host_restart_t(service_line_t& line)
        : service_feature_t(can_restart_computer() ? std::vector{permission_id_t::restart}
                                                   : std::vector<permission_id_t>()),
          line_(line) {}
    std::vector<service_route_t> routes() override { return {from_peer(this, &host_restart_t::on_request)}; }

private:
    FIBER_MSG(report_msg_t, (bool, will_restart));

    void on_request(const peer::restart_t& request);
    void on_report(bool will_restart);
    bool handle(const fiber::msg_t& message) override {
        const auto* const report = msg_cast<report_msg_t>(message);
        if (report)
            on_report(report->will_restart);
        return report != nullptr;
    }
    void finish() override;
    profile_choice_t what_he_had() const;

    void tell(step_t step, const blob_t& token = {}) {
        peer::restart_t restart;
        restart.step = step;
        restart.token = token;
        restart.reason = step == step_t::failed ? peer::restart_t::has_failed : 0;
        unread_answers_ = line_.has_room(restart.channel()) ? 0 : unread_answers_ + 1;
        if (unread_answers_ > most_unread_answers)
            return line_.end(result_protocol_error);
        line_.tell_peer(restart);
    }

    service_line_t& line_;
    blob_t token_;
    uint32_t unread_answers_ = 0;
    bool is_restarting_ = false; // this computer, perhaps: the report hasn't come
};

void host_restart_t::on_request(const peer::restart_t& request) {
    if (request.step == step_t::forget_token) {
        token_.reset();
        return;
    }
    const peer::feature_state_t right = line_.rights().state(permission_id_t::restart);
    if (!right.is_allowed() || !right.is_supported()) // as in a session for files
        return tell(step_t::not_allowed);
    if (request.step == step_t::give_token) {
        token_ = random_blob(32);
        return tell(step_t::token, token_);
    }
    if ((request.step != step_t::restart && request.step != step_t::force_restart) || !token_.is_set())
        return;

    // From now on the token is good for something, and only if it outlives the restart. A disk that takes
    // nothing any more may be the very reason for that: who has a password can type it again.
    service_process_t& process = line_.process();
    const auto& admitted = line_.rights().admitted();
    const profile_choice_t profile = admitted ? what_he_had() : profile_choice_t{.kind = kind_t::plain};
    restart_token_store(process.settings(),
                        line_.remote().fingerprint,
                        {std::exchange(token_, {}), profile},
                        wall_clock_us());
    bool is_saved = false;
    fiber::fiber_run_on(process.disk(), [&] { is_saved = process.settings().save(layer_id_t::service); });
    if (!is_saved && !admitted)
        return on_report(false);
    is_restarting_ = true;
    const bool is_by_password = admitted && admitted->has(permission_id_t::restart);
    process.restart_computer(
        is_by_password ? std::nullopt : std::optional(line_.process_here()),
        [fiber = line_.fiber()](bool will_restart) { fiber->post(make_ref<report_msg_t>(will_restart)); });
}

// The user may have taken something back. What he has added ends with the session.
profile_choice_t host_restart_t::what_he_had() const {
    profile_choice_t had = {.kind = kind_t::whole, .profile = *line_.rights().admitted()};
    const permission_profile_t* const granted = line_.rights().granted();
    for (const permission_id_t permission : all_permissions) {
        if (granted && !granted->has(permission))
            had.profile.values[permission] = permission_value_t::off;
    }
    return had;
}

void host_restart_t::on_report(bool will_restart) {
    is_restarting_ = false;
    if (will_restart) {
        tell(step_t::restarts);
        return line_.end(tramix_restarting);
    }
    restart_token_remove(line_.process().settings(), line_.remote().fingerprint);
    tell(step_t::failed);
}

// Who has hung up can't come back with the token of a restart that never was.
void host_restart_t::finish() {
    if (!is_restarting_)
        return;
    const auto report = fiber::fiber_wait_for<report_msg_t>(report_ms);
    const auto* const restart = report.as<report_msg_t>();
    if (restart ? !restart->will_restart : report.timed_out)
        restart_token_remove(line_.process().settings(), line_.remote().fingerprint);
}

} // namespace

service_feature_list_t basic_service_features() {
    return {[](service_line_t& line) -> std::unique_ptr<service_feature_t> {
        if (line.side() == session_side_t::viewer)
            return std::make_unique<viewer_restart_t>(line);
        return std::make_unique<host_restart_t>(line);
    }};
}

} // namespace app
