#include "session/service_session.h"

namespace app {

namespace {

constexpr uint32_t switch_ms = 90000; // a window opens over there

} // namespace

void service_session_t::on_welcome(const peer::welcome_t& welcome) {
    log_write_l6(log_, "speaks version %u with %u", welcome.version, welcome.host_id);
    local::host_t known;
    known.host = person(welcome.host_id, welcome.address, welcome.name, welcome.picture);
    if (was_host_ && !known.host.is_verified) // nobody has typed an address
        known.host.address = connection_->remote().address.host_text();
    known.program = welcome.program;
    tell_local(known);
    if (was_host_) // this window has still to hear of it
        send_route();
    set_state(waiting); // the host knows for how long
}

void service_session_t::on_login_question(const peer::login_question_t& question) {
    const blob_t& fingerprint = connection_->remote().fingerprint;
    const blob_t own = process_.node().client()->identity().fingerprint();
    local::login_question_t asked;
    asked.context = peer::login_context(question.random, fingerprint, own);
    asked.salts = question.salts;
    asked.host_fingerprint = fingerprint;
    asked.may_remember = question.may_remember;
    asked.flags = question.flags;
    tell_local(asked);
}

void service_session_t::on_code_question(const peer::code_question_t& /*question*/) {
    local::login_question_t asked;
    asked.kind = local::login_question_t::kind_t::code;
    tell_local(asked);
}

void service_session_t::on_login_answer(const local::login_answer_t& answer) {
    peer::login_answer_t told;
    told.answer = answer.answer;
    told.remember = answer.remember;
    tell_peer(told);
}

void service_session_t::on_code_answer(const local::code_answer_t& answer) {
    peer::code_answer_t told;
    told.code = answer.code;
    tell_peer(told);
}

void service_session_t::on_remember_login(const peer::remember_login_t& remember) {
    local::keep_token_t token;
    token.token = remember.salt_and_seed;
    tell_local(token);
}

void service_session_t::on_accounts(const peer::notice_t& notice) {
    if (notice.kind == peer::notice_kind_t::accounts)
        tell_local(session_event_t::choose_terminal);
}

void service_session_t::on_terminal_choice(const local::command_t& command) {
    if (command.kind == local::command_t::kind_t::choose_terminal)
        tell_peer(peer::notice_kind_t::choose_account, command.user, command.password_or_domain);
}

void service_session_t::on_version(const peer::version_t& version) {
    host_program_ = version.program;
    local::session_start_t start;
    start.program = version.program;
    start.channel_mask = channel_mask_;
    tell_local(start);
    start_running();
}

void service_session_t::on_restart(const local::restart_t& restart) {
    using step_t = peer::restart_step_t;
    if (restart.step == step_t::give_token || restart.step == step_t::restart ||
        restart.step == step_t::force_restart || restart.step == step_t::forget_token)
        tell_peer(restart.step);
}

void service_session_t::on_restart_news(const peer::restart_t& news) {
    if (news.step == peer::restart_step_t::token) {
        local::keep_token_t token;
        token.kind = peer::login_kind_t::restart;
        token.token = news.token;
        tell_local(token);
    } else if (news.step == peer::restart_step_t::restarts) {
        tell_local(session_event_t::computer_restarts);
    } else if (news.step == peer::restart_step_t::not_allowed) {
        tell_local(session_event_t::restart_not_allowed);
    } else if (news.step == peer::restart_step_t::failed) {
        tell_local(session_event_t::restart_failed);
    }
}

// Switching sides: the host opens a window, and then asks as a viewer does. Only now is that let through.
void service_session_t::begin_switch() {
    const auto can_switch = [](const peer::version_record_t& program) {
        return program.capabilities.has(peer::capability_t::switch_sides);
    };
    if (!can_switch(host_program_) || !can_switch(own_program()))
        return log_write_l5(log_, "the sides can't be switched");
    is_switching_ = true;
    tell_peer(peer::notice_kind_t::switch_sides);
    set_state(running, switch_ms);
}

void service_session_t::become_host(const peer::request_t& request) {
    if (!std::exchange(is_switching_, false))
        return log_write_l4(log_, "the host wants to be the viewer, and nobody has asked for that");
    drop_local(tramix_switched_sides);
    side_ = host;
    set_state(waiting);
    welcome(request);
    profile_choice_t profile = profile_choice_t{.kind = profile_choice_t::kind_t::whole};
    if (granted_) // it was the host before
        profile.profile = *granted_;
    else
        profile = profile_choice_default(process_.settings());
    admit({.way = connection_trace_kind::user_switch, .profile = std::move(profile)});
}

} // namespace app
