/*
 * Answers windows' questions about accounts by asking the relay, and keeps the users' logins alive
 * between them. Requests run on fibers of their own, while one lasting fiber in run() takes what
 * the relay sends by itself and renews tokens when they are due. Both work on logins_, windows_
 * and confirmation_, which can change whenever a fiber waits for the relay, so code looks its
 * login up again after a wait. A change of account goes through set_account, which wakes the
 * lasting fiber, and then through send, which tells the user's windows.
 */
#include "services/account_service.h"

#include <algorithm>

#include "actor/run_on.h"
#include "base/crypto/secrets.h"

namespace app {

using vorlix::account_kind_t;
using vorlix::account_method_t;
using vorlix::account_request_packet_t;
using vorlix::vorlix_client;
using state_t = account_info_t::state_t;
using step_t = ipc::account_step_t;
using method_t = ipc::sign_in_method_t;

namespace {

constexpr uint32_t registration_token_size = 36;
// A relay that asks for more would keep this computer busy for minutes.
constexpr uint32_t most_iterations = 10'000'000, longest_key = 64;

ref_ptr<account_request_packet_t> question(account_kind_t kind) {
    const auto made = make_ref<account_request_packet_t>();
    made->kind = kind;
    return made;
}

// These are the numbers that sign_up offers to the relay. For another number there is nothing,
// which make_key turns into an unset block and its callers into vorlix_not_supported.
std::optional<hash_algorithm_t> digest_of(uint8_t number) {
    switch (number) {
    case 1:
        return hash_algorithm_t::sha1;
    case 2:
        return hash_algorithm_t::sha256;
    case 3:
        return hash_algorithm_t::sha512;
    default:
        return {};
    }
}

// Whether the relay doesn't want this user any more. It may also be in trouble itself, or not be there: that
// signs nobody out.
bool is_refused(result_t result, const ref_ptr<vorlix::account_reply_packet_t>& reply) {
    // Results that say nothing about the user. Without a reply the result isn't the relay's word
    // on him either, so vorlix_overload with a reply and a failure without one both leave him
    // signed in.
    static constexpr result_t troubles[] = {vorlix_unknown,
                                            vorlix_network_error,
                                            vorlix_internal_error,
                                            vorlix_relay_full,
                                            vorlix_time_limit,
                                            vorlix_conn_limit,
                                            vorlix_client_limit,
                                            vorlix_closed,
                                            vorlix_not_supported,
                                            vorlix_overload,
                                            vorlix_keepalive_timeout,
                                            vorlix_session_cooldown,
                                            vorlix_postponed};
    return reply && !result.is_success() && std::ranges::find(troubles, result) == std::end(troubles);
}

account_info_t account_of(const vorlix::account_reply_packet_t& reply) {
    return {.state = state_t::signed_in,
            .account_id = reply.account_id,
            .name = reply.name,
            .text_2 = reply.text_2,
            .text_3 = reply.text_3,
            .token = reply.token,
            .label = reply.label};
}

} // namespace

account_service_t::account_service_t(service_process_t& process, ipc_record_table_t& table)
    : process_(process), relay_(process.node().client()),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    table.serve<request_t>(ipc_sender_t::anybody, {this, &account_service_t::on_request});
    // windows_ and confirmation_ hold plain pointers, so a window has to leave both before it is
    // destroyed. The confirmation itself stays, since its login still goes on at the relay and
    // on_push has to recognise the result.
    table.on_gone([this](const ipc_port_t& window) {
        windows_.erase(const_cast<ipc_port_t*>(&window));
        if (confirmation_ && confirmation_->window == &window)
            confirmation_->forget_window();
    });
}

// --- What windows ask, each on its own fiber

void account_service_t::on_request(ipc_port_t& window, const request_t& request) {
    if (!has_accounts(process_.settings()))
        return log_write_l5(log_, "there are none here");
    // The user is the one whose process is at the other end of the port. Nothing in the request
    // can name another.
    const uint32_t user_id = window.process().user_id;
    const blob_t& token = request.account.token;
    windows_.insert(&window);
    answer_t answer;
    answer.step = request.step;
    answer.number = request.number;
    ref_ptr<reply_t> reply;
    switch (request.step) {
    case step_t::info:
        check(user_id, request, answer);
        break;
    case step_t::request_login: {
        const auto asked = question(account_kind_t::begin_login);
        asked->method = account_method_t::domain;
        asked->flags = asked->has_domain;
        asked->domain = request.domain;
        answer.result = ask(asked, {}, reply);
        // The reply is tested and not the result, so a text that comes with a failure reaches the
        // window, too.
        if (reply)
            answer.text = reply->text;
        break;
    }
    case step_t::login:
        log_in(window, request, answer);
        break;
    case step_t::logout: {
        const auto asked = question(account_kind_t::logout);
        asked->token = token;
        answer.result = ask(asked, token, reply);
        // Whatever the relay has answered, the user is signed out here, even if it couldn't be
        // reached.
        set_account(user_id, {}, answer);
        break;
    }
    case step_t::registration:
        sign_up(user_id, request, answer);
        break;
    case step_t::abort:
        abort(user_id, answer);
        break;
    case step_t::reset_password: {
        const auto asked = question(account_kind_t::reset_password);
        asked->name = request.name;
        answer.result = ask(asked, {}, reply, slow_answer_ms);
        break;
    }
    case step_t::request_otp_setup:
        answer.result = ask(question(account_kind_t::begin_code_setup), token, reply);
        if (answer.result.is_success()) {
            // The window shows the secret to an authenticator and sends the setup back in
            // provide_otp_setup, with the first code. No account changes, so other windows hear
            // nothing of it.
            answer.step = step_t::user_action;
            answer.methods.push(
                {.kind = method_t::kind_t::code_setup, .secret = reply->secret, .setup = reply->setup});
        }
        break;
    case step_t::provide_otp_setup: {
        const auto asked = question(account_kind_t::finish_code_setup);
        asked->setup = request.setup;
        asked->code = request.code;
        asked->first_text = request.first_text;
        answer.result = ask(asked, token, reply);
        break;
    }
    case step_t::request_otp_remove:
        answer.result = ask(question(account_kind_t::remove_codes), token, reply);
        break;
    case step_t::refresh_token:
        // renew() needs an entry in logins_, so a user without one is refused here. What it
        // changes goes to his windows as news with number 0, and this answer only carries the
        // result.
        answer.result = logins_.contains(user_id) ? renew(user_id) : result_t(result_disabled);
        break;
    default:
        return log_write_l5(log_, "%u is no request", static_cast<uint32_t>(request.step));
    }
    send(user_id, answer, &window);
}

// After a window has started, or this service. Another of the user's windows may have been first: then this
// one may have an older token.
void account_service_t::check(uint32_t user_id, const request_t& request, answer_t& answer) {
    // A login that is known here isn't asked about again. The window gets this service's account
    // as news if its own differs, for instance by an older token.
    if (const auto found = logins_.find(user_id); found != logins_.end()) {
        answer.result = result_success;
        answer.has_news = found->second.account != request.account;
        answer.account = found->second.account;
        fiber_->post(make_ref<changed_msg_t>()); // what was due may have waited for a window
        return;
    }
    const bool is_known = request.account.state != state_t::signed_out;
    // The entry is made before the wait, so a second window of this user finds it above and
    // doesn't ask the relay as well. Its delay keeps look_after_logins from renewing a token that
    // is just being checked.
    if (is_known)
        logins_[user_id] = {request.account, retry_ms};
    ref_ptr<reply_t> reply;
    // This is also asked for somebody who is signed out, as the relay may then answer with the
    // ways to sign in.
    answer.result = ask(question(account_kind_t::info), request.account.token, reply);
    if (answer.result == vorlix::login_goes_on) {
        answer.has_options = true;
        answer.options.methods = reply->methods;
        for (const string_t& provider : reply->providers)
            answer.options.providers.push(provider);
    }
    // While the relay was asked, another window may have signed the user out or in. Then this
    // reply is about an account that no longer counts, and the answer goes out without news.
    const auto found = logins_.find(user_id);
    if (!is_known || found == logins_.end() || found->second.account != request.account)
        return;
    if (is_refused(answer.result, reply))
        return set_account(user_id, {}, answer);
    // In trouble that isn't a refusal, the account stays as the window has sent it. Success brings
    // its name, label and state up to date, while the token remains.
    account_info_t account = request.account;
    if (answer.result.is_success()) {
        account.state = reply->state == 2 ? state_t::registered : state_t::signed_in;
        account.name = reply->name;
        account.label = reply->label;
    }
    set_account(user_id, account, answer);
}

// Signs in with two requests. The first asks which method the relay wants, and the second carries
// what that method needs. A domain goes before a provider, and a provider before a name alone.
void account_service_t::log_in(ipc_port_t& window, const request_t& request, answer_t& answer) {
    const uint32_t user_id = window.process().user_id;
    const auto begin = question(account_kind_t::begin_login);
    begin->method = !request.domain.is_empty()     ? account_method_t::domain
                    : !request.provider.is_empty() ? account_method_t::provider
                                                   : account_method_t::name;
    begin->name = request.name;
    begin->domain = request.domain;
    begin->provider = request.provider;
    ref_ptr<reply_t> needed;
    answer.result = ask(begin, {}, needed);
    // Success would be out of place here, as this request has not yet proved anything and its
    // reply isn't taken for an account.
    if (answer.result != vorlix::login_goes_on) {
        if (answer.result.is_success())
            answer.result = result_protocol_error;
        return;
    }
    // Nothing is kept of this attempt. The window sends the whole login again with a code, and it
    // starts anew with the first request.
    if ((needed->flags & reply_t::needs_code) && request.code.is_empty()) {
        answer.step = step_t::user_action;
        answer.result = vorlix_postponed;
        answer.methods.push({.kind = method_t::kind_t::code});
        return;
    }

    const auto login = question(account_kind_t::login);
    login->method = needed->method;
    login->name = request.name;
    login->domain = request.domain;
    login->provider = request.provider;
    login->ticket = needed->ticket;
    if (!request.domain.is_empty())
        login->flags |= login->has_domain;
    if (!request.code.is_empty())
        login->flags |= login->has_code;
    login->code = request.code;
    switch (needed->method) {
    case account_method_t::password:
    case account_method_t::domain_password:
        login->password = request.password;
        break;
    // The password itself isn't sent. The proof is a digest over the derived key, the relay's
    // nonce and a new one of 16 bytes, in this order, and the relay gets the second nonce along
    // with it.
    case account_method_t::challenge: {
        const blob_t key = make_key(request.password, needed->key);
        const auto digest = digest_of(needed->key.digest);
        if (!key.is_set() || !digest) {
            answer.result = vorlix_not_supported;
            return;
        }
        login->nonce = random_blob(16);
        hash_t proof(*digest);
        for (const blob_t& part : {key, needed->nonce, login->nonce})
            proof.update(part);
        login->proof = proof.final();
        break;
    }
    case account_method_t::provider:
    case account_method_t::domain_provider:
        // There is one confirmation for the whole service, as on_push has nothing to tell two of
        // them apart. Another user is turned away meanwhile, while the same user replaces his own.
        if (confirmation_ && confirmation_->user_id != user_id) {
            answer.result = result_limit_exceeded;
            return;
        }
        answer.step = step_t::user_action;
        answer.result = vorlix_postponed;
        answer.methods.push(
            {.kind = method_t::kind_t::confirmation, .address = needed->address, .hint = needed->hint});
        // This is set before the login is posted, so that on_push knows it when the result comes.
        // The request's number is kept for the second answer, by which the window finds its
        // callback again.
        confirmation_ = {user_id, &window, request.number};
        // The lasting fiber sends it, since the relay's answer has to arrive there and may take as
        // long as the user does. Here the request ends with the address that he has to visit.
        fiber_->post(make_ref<confirm_msg_t>(login));
        return;
    default:
        answer.result = vorlix::wrong_login;
        return;
    }
    ref_ptr<reply_t> reply;
    answer.result = ask(login, {}, reply);
    if (answer.result.is_success())
        set_account(user_id, account_of(*reply), answer);
}

// Registers with two requests, like a login: the relay first chooses a method and then gets the
// data. The token is made here and stays the account's own while the user has yet to confirm the
// registration.
void account_service_t::sign_up(uint32_t user_id, const request_t& request, answer_t& answer) {
    const auto begin = question(account_kind_t::begin_registration);
    begin->methods = {3, 2};
    begin->digests = {1, 2, 3};
    ref_ptr<reply_t> wanted, reply;
    answer.result = ask(begin, {}, wanted);
    if (!answer.result.is_success())
        return;

    const auto registration = question(account_kind_t::registration);
    registration->method = wanted->method;
    registration->token = random_blob(registration_token_size);
    registration->name = request.name;
    registration->first_text = request.first_text;
    registration->second_text = request.second_text;
    registration->choice = request.choice;
    if (wanted->method == account_method_t::password)
        registration->password = request.password;
    else if (wanted->method == account_method_t::challenge)
        registration->proof = make_key(request.password, wanted->key);
    // Both are empty after a method that isn't handled above, an empty password or a key that
    // make_key can't derive. Such a registration isn't sent.
    if (registration->password.is_empty() && registration->proof.is_empty()) {
        answer.result = vorlix_not_supported;
        return;
    }
    answer.result = ask(registration, {}, reply);
    // The state is registered and not signed_in, which makes look_after_logins wait for the
    // confirmation instead of renewing the token.
    if (answer.result.is_success())
        set_account(user_id,
                    {.state = state_t::registered, .name = request.name, .token = registration->token},
                    answer);
}

// Gives up a login or a registration that waits for the user, and succeeds even where nothing
// waits. An account that is signed in stays.
void account_service_t::abort(uint32_t user_id, answer_t& answer) {
    answer.result = result_success;
    // The confirmation isn't reset, as the relay may still answer its login. Without a window,
    // end_confirmation drops that answer and signs nobody in.
    if (confirmation_ && confirmation_->user_id == user_id)
        confirmation_->forget_window();
    const auto found = logins_.find(user_id);
    if (found != logins_.end() && found->second.account.state == state_t::registered)
        set_account(user_id, {}, answer);
}

// The calling fiber waits here while others run, so what it knew of logins_ before may be outdated
// afterwards. The reply can be missing after a failure, which is why is_refused tests it.
result_t account_service_t::ask(const question_t& question, const blob_t& token, ref_ptr<reply_t>& reply,
                                uint32_t patience_ms) const {
    const result_t result = relay_->request_wait(question, reply, patience_ms, token);
    if (!result.is_success())
        log_write_l4(log_,
                     "the relay's answer to request %u: %S",
                     static_cast<uint32_t>(question->kind),
                     result.to_string());
    return result;
}

// Without a block where the relay wants something that can't be done. Only the calling fiber waits.
blob_t account_service_t::make_key(const string_t& password, const reply_t::key_t& key) const {
    const auto digest = digest_of(key.digest);
    blob_t made;
    // The relay chooses these numbers, so they are checked before any work starts: 10'000'001
    // iterations, or a key of 65 bytes, give an unset block. The references in the function stay
    // valid because this fiber waits until it is done.
    if (digest && !password.is_empty() && key.iterations > 0 && key.iterations <= most_iterations &&
        key.length > 0 && key.length <= longest_key)
        fiber::fiber_run_on(process_.workers(),
                            [&] { made = pbkdf2(*digest, password, key.salt, key.iterations, key.length); });
    return made;
}

// --- What goes on by itself

void account_service_t::run() {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    timer_.bind();
    relay_->add_observer(self);
    relay_->subscribe<reply_t>(self);
    while (const auto message = fiber::fiber_receive()) {
        ref_ptr<packet_t> told;
        if (const auto* const notice = msg_cast<vorlix_client::notice_msg_t>(*message, *relay_))
            told = notice->packet;
        else if (const auto* const success =
                     msg_cast<vorlix_client::request_success_msg_t>(*message, *relay_))
            told = success->response;
        else if (const auto* const confirm = msg_cast<confirm_msg_t>(*message))
            relay_->post_request(confirm->login);
        else if (msg_cast<vorlix_client::disconnect_msg_t>(*message, *relay_))
            on_line_lost();
        if (const auto reply = packet_cast<reply_t>(told))
            on_push(*reply);
        // This follows each message, so changed_msg_t needs no branch of its own: its arrival is
        // enough to have the deadlines looked at and the timer set anew.
        look_after_logins();
    }
    relay_->unsubscribe(*self);
    relay_->remove_observer(*self);
    timer_.unbind();
}

// What waited on it is never confirmed any more.
void account_service_t::on_line_lost() {
    // Who waited on the lost connection has his name taken out and becomes due after a
    // millisecond. So look_after_logins asks the relay to wait for him again as soon as it is
    // connected.
    for (auto& [user_id, login] : logins_) {
        if (!std::exchange(login.registered_name, {}).is_empty())
            login.renewal = 1;
    }
    // The window is told before the reset, because end_confirmation reads its number and user from
    // confirmation_.
    if (confirmation_)
        end_confirmation(result_closed);
    confirmation_.reset();
}

// A new token is only asked for while the user has a window that stores it.
void account_service_t::look_after_logins() {
    if (confirmation_ && confirmation_->end.left() == 0) {
        end_confirmation(result_timeout);
        confirmation_->forget_window();
    }
    fiber::deadline_t next = confirmation_ ? confirmation_->end : fiber::deadline_t();
    // The users are collected first, each of them once even with several windows. The calls below
    // wait for the relay, and windows_ may change meanwhile, which would upset a loop over it.
    std::vector<uint32_t> users;
    for (const ipc_port_t* const window : windows_) {
        if (std::ranges::find(users, window->process().user_id) == users.end())
            users.push_back(window->process().user_id);
    }
    for (const uint32_t user_id : users) {
        auto found = logins_.find(user_id);
        if (found == logins_.end() || relay_->state() != vorlix_client::state_t::connected)
            continue;
        login_t& login = found->second;
        // With a name there, the relay already knows that this connection waits for him. The next
        // step is a push, or the loss of the line, and no deadline.
        if (!login.registered_name.is_empty())
            continue;
        if (login.renewal.left() == 0 && login.account.state == state_t::registered)
            wait_for_confirmation(user_id);
        else if (login.renewal.left() == 0)
            (void)renew(user_id);
        // The entry is looked up again, since the calls above may have replaced or removed it. The
        // earliest of the remaining deadlines sets the timer.
        found = logins_.find(user_id);
        if (found != logins_.end() && found->second.registered_name.is_empty())
            next = std::min(next, found->second.renewal);
    }
    // A deadline that has already passed has 0 ms left, and the timer gets at least 1.
    next.is_never() ? timer_.cancel() : timer_.start(std::max(next.left(), 1u));
}

// On this line. He may have confirmed it before the relay knew that.
void account_service_t::wait_for_confirmation(uint32_t user_id) {
    // The next try is set before the first wait, so that this one isn't started twice and is
    // repeated if the relay is in trouble.
    logins_.at(user_id).renewal = retry_ms;
    const blob_t token = logins_.at(user_id).account.token;
    const auto waits = question(account_kind_t::wait_for_confirmation);
    waits->token = token;
    ref_ptr<reply_t> accepted, reply;
    // The order matters. First the relay learns that this connection waits, then it is asked for
    // the state. The other way round, a confirmation between the two requests would be missed.
    result_t result = ask(waits, token, accepted);
    bool is_over = is_refused(result, accepted);
    if (result.is_success()) {
        result = ask(question(account_kind_t::info), token, reply);
        is_over = is_refused(result, reply);
    }
    const auto found = logins_.find(user_id);
    // Nothing is done if the user has another account by now. Trouble at the relay changes nothing
    // either, and the deadline set above brings the next try.
    if (found == logins_.end() || found->second.account.token != token || (!result.is_success() && !is_over))
        return;
    if (result.is_success() && reply->state == 2) {
        // He hasn't confirmed yet. on_push compares this name with that of the confirmation, and
        // until then look_after_logins leaves him alone.
        found->second.registered_name = reply->name;
        return;
    }
    // Either he has confirmed it already, and the token made at the registration is good for
    // signing in, or the relay has refused it and the account is dropped.
    answer_t news;
    news.step = step_t::login;
    news.result = result;
    account_info_t account = is_over ? account_info_t() : found->second.account;
    account.state = is_over ? state_t::signed_out : state_t::signed_in;
    set_account(user_id, account, news);
    send(user_id, news);
}

// Exchanges the user's token for a new one. He must have an entry in logins_. A refusal signs him
// out, while other failures only set the time of the next try.
result_t account_service_t::renew(uint32_t user_id) {
    login_t& login = logins_.at(user_id);
    const blob_t token = login.account.token;
    login.renewal = slow_answer_ms + retry_ms; // nobody else does it meanwhile
    ref_ptr<reply_t> reply;
    const result_t result = ask(question(account_kind_t::refresh_token), token, reply, slow_answer_ms);
    const auto found = logins_.find(user_id);
    if (found == logins_.end() || found->second.account.token != token)
        return result; // he has signed out meanwhile, or in with another account
    answer_t news;
    news.step = step_t::refresh_token;
    news.result = result;
    // Success without a token isn't used. It counts as a failure without a refusal, so the old
    // token stays and is tried again.
    if (result.is_success() && !reply->token.is_empty()) {
        account_info_t account = found->second.account;
        account.token = reply->token;
        account.number_2 = reply->lifetime;
        set_account(user_id, account, news);
        // The next renewal comes after 800 ms for each unit of the lifetime: 3600 gives 2'880'000
        // ms, if longest_pause_ms allows it. The product needs 64 bits, since 32 overflow above
        // 5'368'709. A lifetime of 0 still leaves a pause of one second.
        const uint64_t pause_ms = std::min(uint64_t{reply->lifetime} * 800, uint64_t{longest_pause_ms});
        // This has to follow set_account, which replaces the whole entry and its deadline with it.
        logins_.at(user_id).renewal = std::max(static_cast<uint32_t>(pause_ms), 1000u);
    } else if (is_refused(result, reply)) {
        set_account(user_id, {}, news);
    } else {
        // With the next connection it is tried at once.
        const bool is_there = relay_->state() == vorlix_client::state_t::connected;
        found->second.renewal = is_there ? retry_ms : 1;
        return result;
    }
    send(user_id, news);
    return result;
}

// What the user has done elsewhere.
void account_service_t::on_push(const reply_t& push) {
    // vorlix_postponed only says that the user hasn't acted yet, so the confirmation goes on.
    // Another result ends it, and the reset makes room for the next login.
    if (push.kind == account_kind_t::login && confirmation_ && push.result != vorlix_postponed) {
        end_confirmation(push.result, &push);
        return confirmation_.reset();
    }
    if (push.kind != account_kind_t::confirmed)
        return;
    const auto waits = [](const auto& login) { return !login.second.registered_name.is_empty(); };
    // A success is matched by its name. A failure isn't, so it is taken only if exactly one
    // registration waits: with two of them, neither is signed out by it.
    const bool is_only_one = std::ranges::count_if(logins_, waits) == 1;
    const auto found = std::ranges::find_if(logins_, [&](const auto& login) {
        return waits(login) &&
               (push.result.is_success() ? login.second.registered_name == push.name : is_only_one);
    });
    if (found == logins_.end())
        return;
    answer_t news;
    news.step = step_t::login;
    news.result = push.result;
    // The number is copied, because set_account erases the entry after a failure and found is
    // invalid from then on.
    const uint32_t user_id = found->first;
    set_account(user_id, push.result.is_success() ? account_of(push) : account_info_t(), news);
    send(user_id, news);
}

void account_service_t::end_confirmation(result_t result, const reply_t* reply) {
    // The window has gone or given up, so even a success is dropped and stores no account. The
    // caller has to make sure that there is a confirmation.
    if (!confirmation_->window)
        return;
    answer_t answer;
    answer.step = step_t::login;
    answer.number = confirmation_->number;
    answer.result = result;
    if (reply && result.is_success())
        set_account(confirmation_->user_id, account_of(*reply), answer);
    send(confirmation_->user_id, answer, confirmation_->window);
}

// --- What windows learn

void account_service_t::set_account(uint32_t user_id, const account_info_t& account, answer_t& news) {
    news.has_news = true;
    news.account = account;
    log_write_l6(log_,
                 "user %u: state %u, token %S",
                 user_id,
                 static_cast<uint32_t>(account.state),
                 token_hint(account.token));
    if (account.state == state_t::signed_out)
        logins_.erase(user_id);
    else
        logins_[user_id] = {account};
    // The lasting fiber has set its timer by the old entry and has to work it out again.
    fiber_->post(make_ref<changed_msg_t>());
}

// What changes his account goes to all of them, in the same order. So they store the same in the end.
void account_service_t::send(uint32_t user_id, const answer_t& answer, ipc_port_t* asker) const {
    answer_t news = answer;
    news.number = 0;
    const ipc::account_news_t to_asker(answer), to_others(std::move(news));
    for (ipc_port_t* const window : windows_) {
        // The asker is only compared with the windows that are still there. If it closed while the
        // relay was asked, its answer is dropped and the pointer isn't followed.
        if (window == asker)
            window->send(to_asker);
        else if (answer.has_news && window->process().user_id == user_id)
            window->send(to_others);
    }
}

} // namespace app
