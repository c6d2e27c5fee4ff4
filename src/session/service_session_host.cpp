#include <algorithm>
#include <csignal>

#include "actor/run_on.h"
#include "base/crypto/secrets.h"
#include "base/system/clocks.h"
#include "base/text/format.h"
#include "desktop/login_manager.h"
#include "protocol/peer/channels.h"
#include "session/service_session.h"

namespace app {

namespace {

constexpr uint32_t login_ms = 600000;
constexpr uint32_t most_answers = 3;

constexpr uint32_t nobody_ms = 30000;     // until somebody is at the screen again
constexpr uint32_t latest_news_ms = 5000; // so late a login manager tells that a login session has ended
constexpr uint32_t look_ms = 250;
constexpr uint32_t most_deaths = 2;

} // namespace

// Who asks

void service_session_t::on_request(const peer::request_t& request) {
    const result_t result = judge_request(process_.settings(),
                                          request,
                                          {.caller = connection_->remote(),
                                           .running = callers_.hosted,
                                           .is_locked_out = callers_.is_locked_out(caller_)});
    if (!result.is_success())
        return end(result);
    welcome(request);
    set_state(waiting, login_ms);
    ask();
}

void service_session_t::welcome(const peer::request_t& request) {
    const vorlix::remote_t& remote = connection_->remote();
    visitor_.viewer = person(request.viewer_id, request.address, request.name, request.picture);
    visitor_.program = request.program;
    visitor_.address = remote.address;
    visitor_.channel_mask = channel_mask_ = request.channel_mask;
    log_write_l6(log_,
                 "is asked for %S by somebody who can do %S",
                 peer::channel_mask_to_string(channel_mask_),
                 peer::capabilities_to_string(request.program.capabilities));
    visitor_.is_scam = remote.is_scam;

    // No name of a user: a stranger learns it when he is in.
    const auto client = process_.node().client();
    peer::welcome_t welcome;
    welcome.version = common_version(request);
    welcome.host_id = client->id();
    if (!client->alias().is_empty())
        welcome.address = client->alias();
    welcome.program = own_program();
    tell_peer(welcome);
}

void service_session_t::ask() {
    using peer::login_question_t;
    login_.emplace(process_, connection_->remote().fingerprint);
    const auto access = interactive_access(process_.settings(), process_.processes(), active_login_session());
    if (access == interactive_access_t::allowed) {
        if (!callers_.begin_question(caller_))
            return end(tramix_incoming_limit_reached);
        visitor_.is_asked = true;
        question_flags_ = login_question_t::user_may_accept;
        open_backend();
    } else if (!login_->can_succeed()) {
        return end(access == interactive_access_t::needs_window ? tramix_no_logon_frontend
                                                                : tramix_logon_disabled);
    } else if (access == interactive_access_t::needs_window) {
        question_flags_ = login_question_t::user_may_accept | login_question_t::user_could_accept |
                          login_question_t::user_could_accept_here;
    }
    tell_peer(*login_->question(question_flags_));
}

void service_session_t::stop_asking() {
    question_.cancel();
    if (std::exchange(visitor_.is_asked, false))
        callers_.end_question(caller_);
}

// What he proves

void service_session_t::on_proof(const peer::login_answer_t& answer) {
    if (admitted_ || proven_ || !login_)
        return;
    if (is_locked_out())
        return end(tramix_retry_limit_reached);

    ++answers_;
    connection_->set_receiving(false); // nothing piles up here while a worker counts
    host_login_t::verdict_t verdict = login_->judge(answer);
    connection_->set_receiving(true);
    if (is_locked_out())
        return end(tramix_retry_limit_reached);
    if (!verdict.is_right) {
        count_failure();
        if (answers_ >= most_answers)
            return reject(tramix_auth_failed);
        return tell_peer(*login_->question(question_flags_));
    }
    admission_t admission = {verdict.way, std::move(verdict.profile), verdict.salt_and_seed};
    verdict.needs_code ? ask_for_code(std::move(admission)) : admit(std::move(admission));
}

// When the user accepts while the code for a password is still missing, what he grants takes its place.
void service_session_t::ask_for_code(admission_t admission) {
    if (!visitor_.program.capabilities.has(peer::capability_t::two_factor_auth))
        return end(tramix_two_factor_auth_not_supported);
    if (!proven_)
        tell_peer(peer::code_question_t());
    proven_ = std::move(admission);
}

void service_session_t::on_code(const peer::code_answer_t& answer) {
    if (admitted_ || !proven_)
        return;
    if (is_locked_out())
        return end(tramix_retry_limit_reached);
    if (login_->is_code_right(answer.code))
        return admit(std::move(*proven_));
    count_failure();
    reject(tramix_two_factor_auth_failed);
}

// By his other connections, even while this one's answer was being judged.
bool service_session_t::is_locked_out() const {
    return !has_failed_ && callers_.is_locked_out(caller_);
}

// At once, or hanging up would undo it; and once, or a mistyped password would cost three.
void service_session_t::count_failure() {
    if (!std::exchange(has_failed_, true))
        callers_.failed(caller_);
}

void service_session_t::reject(result_t result, std::optional<source_t> told_by) {
    count_failure();
    trace(connection_trace_kind::rejected);
    end(result, told_by);
}

void service_session_t::trace(connection_trace_kind kind) const {
    if (!process_.settings().read_bool("kl.features.trace.connection").value_or(false))
        return;
    const vorlix::remote_t& remote = connection_->remote();
    const string_t peer = remote.id ? visitor_.viewer.address : remote.address.to_string();
    process_.workers().post([is_system_wide = process_.is_system_wide(), peer, id = remote.id, kind] {
        write_connection_trace(is_system_wide, peer, id, kind, true);
    });
}

// He is in

void service_session_t::admit(admission_t admission) {
    if (admission.way != connection_trace_kind::user_switch && !accepts_sessions(process_.settings()))
        return end(tramix_logon_disabled); // since a moment ago
    if (!has_room_for_session(process_.settings(), callers_.hosted))
        return end(tramix_incoming_limit_reached);
    callers_.leave_place(*fiber_);
    count_as(&callers_.hosted);
    callers_.succeeded(caller_);
    trace(admission.way);
    admitted_ = std::move(admission);
    const bool was_asked = visitor_.is_asked;
    stop_asking();
    set_state(waiting); // the ways to a backend have their own limits
    if (local_)
        send_admission();
    else if (!was_asked) // else it is on its way
        open_backend();
}

void service_session_t::on_permissions(const local::permissions_t& permissions) {
    question_.cancel();
    if (visitor_.is_asked && permissions.reason != local::permissions_t::reason_t::accepted)
        return; // he is being asked
    granted_ = permissions.profile;
    granted_states_ = permissions.states;
    if (!visitor_.is_asked)
        return;
    const admission_t admission = {.way = connection_trace_kind::user,
                                   .profile = {.kind = profile_choice_t::kind_t::plain}};
    two_factor_required(process_.settings(), password_way) ? ask_for_code(admission) : admit(admission);
}

void service_session_t::open_backend() {
    opener_ = fiber::fiber_spawn([this] { fiber_->post(find_backend(login_session_, deaths_)); });
}

// On a fiber of its own, so that this one goes on. Where backends die, or can't even start, their login
// session may just be ending, and another one follows.
ref_ptr<service_session_t::process_msg_t> service_session_t::find_backend(uint32_t login_session,
                                                                          uint32_t deaths) const {
    const fiber::deadline_t patience(nobody_ms);
    const uint32_t unrest_ms = has_login_manager() ? latest_news_ms : 1;
    fiber::deadline_t unrest(unrest_ms);
    for (;;) {
        const auto screen = active_login_session();
        if (screen && std::exchange(login_session, screen->number) != screen->number)
            deaths = 0;
        if (screen && deaths < most_deaths) {
            if (!screen->is_x11)
                return make_ref<process_msg_t>(nullptr, login_session, deaths, display_server_not_supported);
            if (auto link = process_.open_backend(*screen, process_.patience_ms()))
                return make_ref<process_msg_t>(std::move(link), login_session, deaths, tramix_ipc_error);
            ++deaths;
            unrest = unrest_ms;
        }
        const bool is_over = screen ? deaths >= most_deaths && unrest.left() == 0 : patience.left() == 0;
        if (is_over || !fiber::fiber_sleep(look_ms))
            break;
    }
    return make_ref<process_msg_t>(nullptr, login_session, deaths, tramix_ipc_error);
}

void service_session_t::on_process(const process_msg_t& opened) {
    opener_ = nullptr;
    if (!opened.link)
        return end(opened.why_none);
    if (side_ == viewer) { // the window that takes over
        start_local(opened.link);
        send_route();
        return send_request();
    }
    login_session_ = opened.login_session;
    deaths_ = opened.deaths;
    if (visitor_.is_asked &&
        interactive_access(process_.settings(), process_.processes(), active_login_session()) ==
            interactive_access_t::refused) {
        stop_asking(); // whoever passes by a login screen can't let him in
        return login_->can_succeed() ? void() : end(tramix_logon_disabled);
    }
    start_local(opened.link);
    if (state_ != running)
        return introduce();
    waits_for_viewer_ = true; // to clear the old picture
    tell_peer(peer::notice_kind_t::display_is_back);
    set_state(running, process_.patience_ms());
}

void service_session_t::introduce() {
    tell_local(visitor_);
    if (visitor_.is_asked)
        question_.start(process_.patience_ms());
    send_route();
    if (!admitted_)
        return;
    // What the user has granted comes first, or the viewer had more for a moment.
    if (granted_ && (state_ == running || admitted_->profile.kind == profile_choice_t::kind_t::plain)) {
        local::permissions_t permissions;
        permissions.reason = local::permissions_t::reason_t::restored;
        permissions.profile = *granted_;
        permissions.states = granted_states_;
        tell_local(permissions);
    }
    send_admission();
}

void service_session_t::send_admission() {
    local::admission_t admission;
    admission.way = admitted_->way;
    admission.channel_mask = channel_mask_;
    admission.profile = admitted_->profile;
    tell_local(admission);
    set_state(state_, process_.patience_ms(), tramix_ipc_error);
}

void service_session_t::on_backend_ready(const local::backend_ready_t& ready) {
    if (!admitted_)
        return;
    if (state_ == running) // a new one
        return set_state(running);
    user_name_ = ready.name;
    if (admitted_->salt_and_seed.is_set()) {
        peer::remember_login_t remember;
        remember.salt_and_seed = admitted_->salt_and_seed;
        tell_peer(remember);
    }
    peer::version_t version;
    version.program = ready.program;
    tell_peer(version);
    peer_->flush(); // permissions have a faster channel, and would be lost if they came first
    start_running();
}

void service_session_t::on_backend_gone() {
    local_ = nullptr;
    question_.cancel();
    waits_for_viewer_ = false;
    ++deaths_;
    log_write_l4(log_, "the backend has died");
    if (state_ == running) {
        tell_peer(peer::notice_kind_t::display_restarts);
        set_state(running); // find_backend() has limits
    }
    open_backend();
}

void service_session_t::on_time_over() {
    if (side_ == host && admitted_ && when_over_ == tramix_ipc_error)
        kill_backend();
    end(when_over_);
}

// One that hangs would fail all who come later, too.
void service_session_t::kill_backend() {
    const int32_t backend = local_ ? local_->process().handle.pid : 0;
    if (backend <= 0)
        return;
    log_write_l4(log_, "the backend %i hangs, and is killed", backend);
    kill(backend, SIGKILL);
}

// The restart of this computer

void service_session_t::on_restart_request(const peer::restart_t& request) {
    using step_t = peer::restart_step_t;
    if (request.step == step_t::forget_token) {
        restart_token_.reset();
        return;
    }
    if (!granted_states_[permission_id_t::restart].is_allowed())
        return tell_peer(step_t::not_allowed);
    if (request.step == step_t::give_token) {
        restart_token_ = random_blob(32);
        return tell_peer(step_t::token, restart_token_);
    }
    if ((request.step != step_t::restart && request.step != step_t::force_restart) ||
        !restart_token_.is_set())
        return;

    // From now on the token is good for something, and only if it outlives the restart.
    config_store_t& settings = process_.settings();
    const profile_choice_t profile = {.kind = profile_choice_t::kind_t::whole,
                                      .profile = granted_.value_or(permission_profile_t())};
    restart_token_store(settings,
                        connection_->remote().fingerprint,
                        {std::exchange(restart_token_, {}), profile},
                        wall_clock_us());
    bool is_saved = false;
    fiber::fiber_run_on(process_.disk(), [&] { is_saved = settings.save(layer_id_t::service); });
    if (!is_saved)
        return on_restart_report(false);
    is_restarting_ = true;
    process_.restart_computer(
        [fiber = fiber_](bool will_restart) { fiber->post(make_ref<restart_msg_t>(will_restart)); });
}

void service_session_t::on_restart_report(bool will_restart) {
    is_restarting_ = false;
    if (will_restart) {
        tell_peer(peer::restart_step_t::restarts);
        return end(tramix_restarting);
    }
    restart_token_remove(process_.settings(), connection_->remote().fingerprint);
    tell_peer(peer::restart_step_t::failed);
}

// Switching sides

void service_session_t::become_viewer() {
    const auto screen = active_login_session();
    if (!own_program().capabilities.has(peer::capability_t::switch_sides) ||
        (screen && screen->is_login_screen)) // nobody is there to see anything
        return log_write_l5(log_, "the sides can't be switched");
    if (!screen || !local_) // its backend has just died
        return end(tramix_ipc_error);
    drop_local(tramix_switched_sides);
    admitted_.reset();
    was_host_ = true;
    side_ = viewer;
    count_as(&callers_.viewed);
    set_state(connecting);
    const bool is_asked_for = asked_back_ && asked_back_->left() > 0;
    opener_ = fiber::fiber_spawn([this, screen, is_asked_for] {
        fiber_->post(
            make_ref<process_msg_t>(process_.open_window(*screen, is_asked_for, process_.patience_ms()),
                                    screen->number,
                                    0,
                                    tramix_ipc_error));
    });
}

} // namespace app
