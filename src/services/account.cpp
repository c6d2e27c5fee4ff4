/*
 * Sends a window's requests about the user's account to the service and keeps a copy of what the
 * settings say about it. A request gets a number, under which open_ holds its callback until the
 * last answer. Answers arrive in on_answer, which stores what is new, reloads the copy and only
 * then calls back. The copy is also reloaded when the settings change, and a new service is sent
 * the stored account to check.
 */
#include "services/account.h"

#include <utility>

namespace app {

using step_t = ipc::account_step_t;

account_t::account_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                     callable_t<void()> changed)
    : settings_(settings), changed_(std::move(changed)), service_(service, ui) {
    load();
    // A write may leave the values as they were, so changed_ is called only if the reload makes a
    // difference. observer_ is the last member and so is destroyed first, while service_, which it
    // posts to, still exists.
    observer_.emplace(settings, string_array_t{"kl.account.", "kl.features.user_account"}, [this] {
        service_.post([this] {
            const auto before = std::pair(info_, options_);
            load();
            if (changed_ && before != std::pair(info_, options_))
                changed_();
        });
    });
    service_.hear<ipc::account_news_t>([this](const auto& news) { on_answer(news->answer); });
    service_.on_service({this, &account_t::on_service});
}

void account_t::load() {
    info_ = is_on() ? account_info_load(settings_) : account_info_t();
    options_ = is_on() ? sign_in_options_load(settings_) : sign_in_options_t();
}

// A new one doesn't know the user yet, and the one before can't answer any more.
void account_t::on_service() {
    answer_t lost;
    lost.result = result_closed;
    // open_ is emptied before the calls. So a callback that asks again adds its entry to the new
    // map, and not to the one that is gone through here.
    for (const auto& [number, answered] : std::exchange(open_, {}))
        answered(lost);
    // The stored token goes along with it. It needs no callback, since on_answer stores the
    // result.
    if (info_.state != account_info_t::state_t::signed_out)
        request_info({});
}

void account_t::on_answer(const answer_t& answer) {
    if (answer.has_news)
        account_info_save(settings_, answer.account);
    if (answer.has_options)
        sign_in_options_save(settings_, answer.options);
    // This comes before the callback, which can then read the new account from info() without
    // waiting for the observer.
    load();
    const auto found = open_.find(answer.number);
    if (found == open_.end())
        return;
    const answered_t answered = found->second; // which may ask for more
    // A login to be confirmed elsewhere keeps its entry, since the second answer has the same
    // number.
    if (answer.is_last())
        open_.erase(found);
    answered(answer);
}

// With accounts off, nothing is sent and the callback isn't called. Numbers begin at 1, as 0 marks
// news that nobody has asked for.
void account_t::ask(ipc::account_request_t& request, answered_t answered) {
    if (!is_on())
        return;
    request.number = ++last_number_;
    request.account = info_;
    if (answered)
        open_[request.number] = std::move(answered);
    service_.send(request);
}

void account_t::ask(step_t step, answered_t answered) {
    ipc::account_request_t request;
    request.step = step;
    ask(request, std::move(answered));
}

void account_t::request_info(answered_t answered) {
    ask(step_t::info, std::move(answered));
}

void account_t::request_login(const string_t& domain, answered_t answered) {
    ipc::account_request_t request;
    request.step = step_t::request_login;
    request.domain = domain;
    ask(request, std::move(answered));
}

void account_t::login(const credentials_t& credentials, answered_t answered) {
    ipc::account_request_t request;
    request.step = step_t::login;
    request.name = credentials.name;
    request.password = credentials.password;
    request.domain = credentials.domain;
    request.provider = credentials.provider;
    request.code = credentials.code;
    ask(request, std::move(answered));
}

void account_t::logout(answered_t answered) {
    ask(step_t::logout, std::move(answered));
}

void account_t::register_user(const registration_t& registration, answered_t answered) {
    ipc::account_request_t request;
    request.step = step_t::registration;
    request.name = registration.name;
    request.password = registration.password;
    request.first_text = registration.first_text;
    request.second_text = registration.second_text;
    request.choice = registration.choice;
    ask(request, std::move(answered));
}

void account_t::abort(answered_t answered) {
    ask(step_t::abort, std::move(answered));
}

void account_t::reset_password(const string_t& name, answered_t answered) {
    ipc::account_request_t request;
    request.step = step_t::reset_password;
    request.name = name;
    ask(request, std::move(answered));
}

void account_t::request_otp_setup(answered_t answered) {
    ask(step_t::request_otp_setup, std::move(answered));
}

// The setup comes from the answer to request_otp_setup and goes back with the first code made from
// that answer's secret.
void account_t::provide_otp_setup(const blob_t& setup, const string_t& code, const string_t& text,
                                  answered_t answered) {
    ipc::account_request_t request;
    request.step = step_t::provide_otp_setup;
    request.setup = setup;
    request.code = code;
    request.first_text = text;
    ask(request, std::move(answered));
}

void account_t::request_otp_remove(answered_t answered) {
    ask(step_t::request_otp_remove, std::move(answered));
}

void account_t::refresh_token(answered_t answered) {
    ask(step_t::refresh_token, std::move(answered));
}

} // namespace app
