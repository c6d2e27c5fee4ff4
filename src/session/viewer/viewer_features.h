#pragma once

#include <atomic>

#include "feature/session_feature.h"
#include "session/records.h"

namespace app {

// What a viewer can have done on the other computer without a subject of its own. All operations are for the
// thread of the windows.

// Its restart, after which he comes back by himself. A notice tells where it fails.
class remote_restart_t final : public session_feature_t {
public:
    explicit remote_restart_t(feature_session_t& session) : session_(session) {}
    bool can() const;
    void restart(bool is_forced);

private:
    std::vector<record_handler_t> service_handlers() override;
    void on_token();
    void on_news(const ref_ptr<local::restart_t>& news);

    feature_session_t& session_;
    std::atomic<peer::restart_step_t> wanted_{}; // once there is a token to come back with; 0: none
};

// More rights for the program there: by its user's consent, or by an account that has them. Hosts with other
// systems offer that.
class elevation_t final : public session_feature_t {
public:
    explicit elevation_t(feature_session_t& session) : session_(session) {}
    bool can() const;
    bool can_with_password() const;
    void ask();                                                        // the user there
    void give_account(const string_t& user, const string_t& password); // without asking him
    const string_t& user() const { return user_; }                     // of the last try; for the windows

private:
    std::vector<record_handler_t> service_handlers() override;

    const log_source_t log_{"elevation"};
    string_t user_;
    feature_session_t& session_;
};

// Which of several users there is meant, where the other system lets several work at once. It is asked before
// the login.
class user_choice_t final : public session_feature_t {
public:
    explicit user_choice_t(feature_session_t& session) : session_(session), ui_(session.process().ui) {
        ui_.open();
    }
    void on_question(callable_t<void()> asked) { asked_ = std::move(asked); }
    void choose(const string_t& account);                // "DOMAIN\\user"; "" for who sits there
    const string_t& account() const { return account_; } // of the last try; for the windows

private:
    using session_feature_t::choose;
    std::vector<record_handler_t> service_handlers() override;

    feature_session_t& session_;
    callable_t<void()> asked_;
    string_t account_;
    msg_port_t ui_;
};

// For the session: all that every viewer has, with the two rights that follow his choices, a dark screen
// there and its lock in the end.
feature_list_t basic_viewer_features();

} // namespace app
