#include "session/viewer/viewer_features.h"

#include "protocol/peer/file_path.h"
#include "session/viewer/host_load.h"

namespace app {

using peer::capability_t;
using peer::notice_kind_t;

namespace {

// The other computer's monitors are dark while he works there.
class privacy_choice_t final : public session_feature_t {
public:
    explicit privacy_choice_t(feature_session_t& session)
        : session_feature_t({permission_id_t::privacy_feature}), session_(session),
          privacy_(session.choices(), "kl.session.privacy_feature") {}

    std::optional<bool> choice(permission_id_t permission) const override {
        return permission == permission_id_t::privacy_feature ? std::optional(privacy_.get()) : std::nullopt;
    }
    void choose(permission_id_t permission, bool on) override {
        if (permission == permission_id_t::privacy_feature)
            privacy_.set(on);
    }
    void on_command_result(const peer::command_result_t& result) override {
        if (result.command != static_cast<uint8_t>(session_command_t::privacy) ||
            result.status == peer::command_result_t::done || !privacy_.get())
            return;
        privacy_.set(false); // or he would hear of it in each session, or whenever the host says so again
        session_.show_notice({.drawing = "warning",
                              .title = "kl.dlg.privacy_failed.title",
                              .text = "kl.dlg.privacy_failed.msg"});
    }

private:
    feature_session_t& session_;
    peer_setting_t<bool> privacy_;
};

// Its desktop is locked when he has gone.
class lock_choice_t final : public session_feature_t {
public:
    explicit lock_choice_t(feature_session_t& session)
        : session_feature_t({permission_id_t::lock_desk}),
          lock_(session.choices(), "kl.session.lock_remote_account", "kl.security.lock_remote_account"),
          always_(session.process().settings, layer_id_t::system, "kl.security.sess.lock_remote_account",
                  [&session] { session.check_settings(); }) {}

    std::optional<bool> choice(permission_id_t permission) const override {
        return permission == permission_id_t::lock_desk ? std::optional(always_.get() || lock_.get())
                                                        : std::nullopt;
    }
    void choose(permission_id_t permission, bool on) override {
        if (permission == permission_id_t::lock_desk)
            lock_.set(on);
    }
    bool can_choose(permission_id_t permission) const override {
        return permission != permission_id_t::lock_desk || !(always_.get() || lock_.is_fixed());
    }

private:
    peer_setting_t<bool> lock_;
    setting_t<bool> always_;
};

} // namespace

feature_list_t basic_viewer_features() {
    return {feature<privacy_choice_t>(),
            feature<lock_choice_t>(),
            feature<remote_restart_t>(),
            feature<elevation_t>(),
            feature<host_load_t>(),
            feature<user_choice_t>()};
}

// --- Restart

bool remote_restart_t::can() const {
    const auto can = session_.peer_program().capabilities;
    const peer::feature_state_t right = session_.permission_state(permission_id_t::restart);
    return can.has(capability_t::remote_restart) && can.has(capability_t::volatile_token) &&
           !can.has(capability_t::portable) && right.is_allowed() && right.is_supported();
}

void remote_restart_t::restart(bool is_forced) {
    wanted_ = is_forced ? peer::restart_step_t::force_restart : peer::restart_step_t::restart;
    session_.tell_service(local::restart_t(peer::restart_step_t::give_token));
}

std::vector<record_handler_t> remote_restart_t::service_handlers() {
    return {record_handler<local::keep_token_t>([this](const auto& token) {
                if (token->kind == peer::login_kind_t::restart)
                    on_token();
            }),
            record_handler<local::restart_t>(this, &remote_restart_t::on_news)};
}

void remote_restart_t::on_token() { // the session keeps it
    const peer::restart_step_t step = wanted_.exchange({});
    if (step != peer::restart_step_t{})
        session_.tell_service(local::restart_t(step));
}

void remote_restart_t::on_news(const ref_ptr<local::restart_t>& news) {
    if (news->step == peer::restart_step_t::restarts)
        return; // the session's end follows
    wanted_ = {};
    session_.tell_service(local::restart_t(peer::restart_step_t::forget_token));
    const bool was_forbidden = news->step == peer::restart_step_t::not_allowed;
    session_.show_notice({.drawing = "warning",
                          .title = was_forbidden ? "kl.dlg.closed.restart_disallowed.title"
                                                 : "kl.dlg.closed.restart_fault.title",
                          .text = was_forbidden ? "kl.dlg.closed.restart_disallowed.message"
                                                : "kl.dlg.closed.restart_fault.message"});
}

// --- Elevation

bool elevation_t::can() const {
    return session_.peer_program().capabilities.has(capability_t::request_elevation);
}
bool elevation_t::can_with_password() const {
    return can() && session_.peer_program().capabilities.has(capability_t::request_elevation_pw);
}

void elevation_t::ask() {
    log_write_l6(log_, "asks the host's user for more rights");
    session_.tell_service(local::notice_t(notice_kind_t::elevate));
}
void elevation_t::give_account(const string_t& user, const string_t& password) {
    if (!can_with_password()) // nobody else gets them
        return;
    log_write_l6(log_, "gives the host credentials for more rights");
    user_ = user;
    session_.tell_service(local::notice_t(notice_kind_t::elevate_as, user, password));
}

std::vector<record_handler_t> elevation_t::service_handlers() {
    return {record_handler<local::notice_t>([this](const auto& told) {
        static constexpr struct {
            notice_kind_t kind;
            const char *title, *text;
        } notices[] = {
            {notice_kind_t::elevation_failed, "kl.dlg.elevation.failed.title", "kl.dlg.elevation.failed.msg"},
            {notice_kind_t::elevation_denied, "kl.dlg.elevation.denied.title", "kl.dlg.elevation.denied.msg"},
            {notice_kind_t::wrong_credentials,
             "kl.dlg.elevation.incorrect_credentials.title",
             "kl.dlg.elevation.incorrect_credentials.msg"},
        };
        for (const auto& notice : notices) {
            if (notice.kind == told->kind)
                session_.show_notice({.drawing = "shield", .title = notice.title, .text = notice.text});
        }
    })};
}

// --- One of several users

void user_choice_t::choose(const string_t& account) {
    account_ = account;
    peer::file_path_record_t parts; // "DOMAIN\user"
    path_split(account, parts);
    session_.tell_service(local::notice_t(notice_kind_t::choose_account, parts.name, parts.directory));
}

std::vector<record_handler_t> user_choice_t::service_handlers() {
    return {record_handler<local::notice_t>([this](const auto& told) {
        if (told->kind == notice_kind_t::accounts)
            ui_.post([this] {
                if (asked_)
                    asked_();
            });
    })};
}

} // namespace app
