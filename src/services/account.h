#pragma once

#include <map>

#include "ipc/service_port.h"
#include "services/account_records.h"

namespace app {

// The user's account on the relay network, for windows, on their thread. A process has one.
//
//   account_t account(service, settings, ui, {this, &page_t::show});
//   account.login({.name = "anna", .password = password}, [this](const account_t::answer_t& answer) {
//       if (answer.needs_code()) ask_for_code();
//   });
//
// user.conf has the account, so all of the user's processes know it at once. The service keeps him signed in.
class account_t {
public:
    account_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
              callable_t<void()> changed = {});

    bool is_on() const { return has_accounts(settings_); } // else nothing here does anything
    const account_info_t& info() const { return info_; }   // signed out where accounts are off
    const sign_in_options_t& options() const { return options_; }
    // For requests in his name, such as those about address books. Empty unless he is signed in.
    blob_t token() const {
        return info_.state == account_info_t::state_t::signed_in ? info_.token : blob_t();
    }

    // Each answer comes once, but for a login that the user has to confirm elsewhere: then a second one tells
    // what has become of it.
    using answer_t = ipc::account_answer_t;
    using answered_t = callable_t<void(const answer_t&)>;

    struct credentials_t {
        string_t name = {};
        string_t password = {};
        string_t domain = {};
        string_t provider = {}; // who vouches for him, in place of a password
        string_t code = {};     // where an answer has asked for one
    };
    struct registration_t {
        string_t name;
        string_t password;
        string_t first_text = {}, second_text = {};
        uint8_t choice = 0;
    };
    void request_info(answered_t answered);
    void request_login(const string_t& domain, answered_t answered);
    void login(const credentials_t& credentials, answered_t answered);
    void logout(answered_t answered);
    void register_user(const registration_t& registration, answered_t answered);
    void abort(answered_t answered); // what waits for the user's confirmation
    void reset_password(const string_t& name, answered_t answered);
    void request_otp_setup(answered_t answered);
    void provide_otp_setup(const blob_t& setup, const string_t& code, const string_t& text,
                           answered_t answered);
    void request_otp_remove(answered_t answered);
    void refresh_token(answered_t answered);

private:
    void ask(ipc::account_request_t& request, answered_t answered);
    void ask(ipc::account_step_t step, answered_t answered);
    void on_answer(const answer_t& answer);
    void on_service();
    void load();

    config_store_t& settings_;
    const callable_t<void()> changed_;
    account_info_t info_;
    sign_in_options_t options_;
    uint32_t last_number_ = 0;
    std::map<uint32_t, answered_t> open_;
    service_port_t service_;
    std::optional<config_observer_t> observer_;
};

} // namespace app
