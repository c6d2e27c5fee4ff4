#include "session/service/host_end.h"

#include <csignal>

#include "actor/run_on.h"
#include "base/text/format.h"
#include "desktop/login_manager.h"
#include "desktop/process_table.h"
#include "net/channel_stream.h"
#include "protocol/peer/channels.h"
#include "security/rights.h"
#include "security/two_factor.h"
#include "session/service/viewer_end.h"

namespace app {

using notice_kind_t = peer::notice_kind_t;

namespace {

constexpr uint32_t first_record_ms = 60000; // with a picture, for which a slow line takes half of that
constexpr uint32_t login_ms = 600000;
constexpr uint32_t most_answers = 3;
constexpr uint32_t asked_back_ms = 10000; // later, the user has turned to something else

constexpr uint32_t nobody_ms = 30000;     // until somebody is at the screen again, and has a desktop
constexpr uint32_t latest_news_ms = 5000; // so late a login manager tells that a login session has ended
constexpr uint32_t look_ms = 250;
constexpr uint32_t most_deaths = 2;

// The same rate again is no news, but for a while: the first ones after a new route count for little.
constexpr uint32_t rate_news_seconds = 5;

const char* text_of_way(connection_trace_kind way) {
    using enum connection_trace_kind;
    return way == token         ? "a remembered login, or an invitation"
           : way == password    ? "a password"
           : way == user        ? "the user here"
           : way == user_switch ? "the switch of the two sides"
                                : "his return after a restart";
}

} // namespace

host_end_t::host_end_t(service_session_t& session, callers_t::key_t caller)
    : service_end_t(session), caller_(std::move(caller)),
      follower_([fiber = session.fiber()] { fiber->post(make_ref<screen_msg_t>()); }) {}

host_end_t::~host_end_t() {
    const fiber::fiber_quit_guard_t opener(opener_);
}

std::vector<service_route_t> host_end_t::routes() {
    constexpr source_t peer = source_t::peer, local = source_t::local;
    return {
        make_route<peer::request_t>(peer, connecting, {this, &host_end_t::on_request}),
        make_route<peer::login_answer_t>(peer, waiting, {this, &host_end_t::on_proof}),
        make_route<peer::code_answer_t>(peer, waiting, {this, &host_end_t::on_code}),
        make_route<local::permissions_t>(local, waiting | running, {this, &host_end_t::on_permissions}),
        make_route<local::backend_ready_t>(local, waiting | running, {this, &host_end_t::on_backend_ready}),
    };
}

void host_end_t::on_connected() {
    const vorlix::remote_t& remote = session_.remote();
    log_write_l6(log_,
                 "calls %s, from %S",
                 remote.way == vorlix::remote_t::way_t::direct ? "directly" : "through the relay",
                 remote.address.to_string());
    session_.set_state(connecting, first_record_ms);
}

// Who asks

void host_end_t::on_request(const peer::request_t& request) {
    const result_t result = judge_request(process_.settings(),
                                          request,
                                          {.caller = session_.remote(),
                                           .running = callers_.hosted,
                                           .is_locked_out = callers_.is_locked_out(caller_)});
    if (!result.is_success()) {
        report_refusal(result);
        return session_.end(result);
    }
    welcome(request);
    const bool can_vpn = visitor_.service_rights >> static_cast<uint32_t>(permission_id_t::vpn) & 1;
    if (!can_vpn && peer::has_channel(request.channel_mask, peer::session_channel_bit_t::vpn))
        return session_.end(tramix_vpn_not_supported);
    session_.set_state(waiting, login_ms);
    ask();
}

// The relay also has an eye on who is turned away.
void host_end_t::report_refusal(result_t result) {
    using refusal_t = vorlix::connection_t::refusal_t;
    static constexpr std::pair<result_t, refusal_t> reasons[] = {
        {tramix_retry_limit_reached, refusal_t::locked_out},
        {tramix_logon_disabled, refusal_t::no_login},
        {tramix_rejected, refusal_t::rejected},
        {tramix_acl_denied, refusal_t::not_listed},
    };
    for (const auto& [refused, reason] : reasons) {
        if (refused == result)
            session_.connection().report_refusal(reason);
    }
}

void host_end_t::welcome(const peer::request_t& request) {
    const vorlix::remote_t& remote = session_.remote();
    visitor_.viewer = person(request.viewer_id, request.address, request.name, request.picture);
    visitor_.program = request.program;
    visitor_.address = remote.address;
    visitor_.channel_mask = session_.channel_mask = request.channel_mask;
    log_write_l6(log_,
                 "calls himself \"%S\" at \"%S\", and asks for %S",
                 visitor_.viewer.name,
                 visitor_.viewer.address,
                 peer::channel_mask_to_string(session_.channel_mask));
    log_write_l7(log_, "can do %S", peer::capabilities_to_string(request.program.capabilities));
    visitor_.is_scam = remote.is_scam;
    visitor_.service_rights = session_.add_features();

    version_ = common_version(request);
    tell_welcome({}); // a stranger learns no name of a user: only when he is in
}

void host_end_t::tell_welcome(const service_session_t::user_t& user) {
    const auto client = process_.node().client();
    peer::welcome_t welcome;
    welcome.version = version_;
    welcome.host_id = client->id();
    if (!client->alias().is_empty())
        welcome.address = client->alias();
    welcome.name = user.name;
    welcome.picture = user.picture;
    welcome.program = peer::announced_version_record(process_.settings());
    session_.tell_peer(welcome);
}

void host_end_t::ask() {
    using peer::login_question_t;
    login_.emplace(process_, session_.remote());
    callers_.wait_for_answer(*session_.fiber());
    const auto access = interactive_access(process_.settings(), process_.processes(), screen_here(process_));
    const result_t refusal = access == interactive_access_t::allowed        ? begin_question()
                             : access == interactive_access_t::needs_window ? tramix_no_logon_frontend
                                                                            : tramix_logon_disabled;
    if (refusal.is_success())
        open_backend();
    else if (!login_->can_succeed())
        return session_.end(refusal);
    else if (access == interactive_access_t::needs_window)
        question_flags_ = login_question_t::user_may_accept | login_question_t::user_could_accept |
                          login_question_t::user_could_accept_here;
    session_.tell_peer(*login_->question(question_flags_));
}

result_t host_end_t::begin_question() {
    const auto screen = screen_here(process_);
    const result_t result = callers_.begin_question(caller_, screen ? screen->user_id : UINT32_MAX);
    visitor_.is_asked = result.is_success();
    if (visitor_.is_asked)
        question_flags_ = peer::login_question_t::user_may_accept;
    return result;
}

void host_end_t::stop_asking() {
    question_.cancel();
    if (std::exchange(visitor_.is_asked, false))
        callers_.end_question(caller_);
}

// What he proves

void host_end_t::on_proof(const peer::login_answer_t& answer) {
    if (admitted_ || proven_ || !login_)
        return;
    if (is_locked_out())
        return session_.end(tramix_retry_limit_reached);

    ++answers_;
    session_.connection().set_receiving(false); // nothing piles up here while a worker counts
    host_login_t::verdict_t verdict = login_->judge(answer);
    session_.connection().set_receiving(true);
    if (is_locked_out())
        return session_.end(tramix_retry_limit_reached);
    if (!verdict.is_right) {
        log_write_l6(log_, "his password or token isn't right");
        count_failure();
        if (answers_ >= most_answers)
            return session_.end(tramix_auth_failed);
        return session_.tell_peer(*login_->question(question_flags_));
    }
    if (verdict.profile.kind == profile_choice_t::kind_t::plain)
        return on_guest_back();
    admission_t admission = {verdict.way, std::move(verdict.profile), verdict.salt_and_seed};
    if (verdict.invited_by)
        note_consent(*verdict.invited_by, screen_here(process_));
    else
        admission.by_password = std::move(verdict.granted);
    verdict.needs_code ? ask_for_code(std::move(admission)) : admit(std::move(admission));
}

// A user had let him in before this computer has restarted: that is only good for being asked about again,
// also when nobody has logged in yet.
void host_end_t::on_guest_back() {
    if (!visitor_.is_asked) {
        const auto access =
            interactive_access(process_.settings(), process_.processes(), screen_here(process_));
        const result_t refusal =
            access == interactive_access_t::refused ? result_t(tramix_logon_disabled) : begin_question();
        if (!refusal.is_success())
            return session_.end(refusal);
        waits_for_login_ = true;
        open_backend();
    }
    session_.tell_peer(*login_->question(question_flags_));
}

// When the user accepts while the code for a password is still missing, what he grants takes its place.
void host_end_t::ask_for_code(admission_t admission) {
    if (!visitor_.program.capabilities.has(peer::capability_t::two_factor_auth))
        return session_.end(tramix_two_factor_auth_not_supported);
    if (!proven_)
        session_.tell_peer(peer::code_question_t());
    proven_ = std::move(admission);
}

void host_end_t::on_code(const peer::code_answer_t& answer) {
    if (admitted_ || !proven_)
        return;
    if (is_locked_out())
        return session_.end(tramix_retry_limit_reached);
    const string_t code = totp_code_of(answer.code);
    session_.connection().set_receiving(false); // as in on_proof()
    const std::optional<uint64_t> step =
        two_factor_step(process_.settings(), code, process_.node().client()->time_us());
    session_.connection().set_receiving(true);
    if (is_locked_out())
        return session_.end(tramix_retry_limit_reached);
    if (step && two_factor_use_step(process_.settings(), *step))
        return admit(*std::exchange(proven_, {}));
    log_write_l6(log_, "his code isn't right");
    count_failure();
    session_.end(tramix_two_factor_auth_failed);
}

// By his other connections, even while this one's answer was being judged.
bool host_end_t::is_locked_out() const {
    return !has_failed_ && callers_.is_locked_out(caller_);
}

// At once, or hanging up would undo it; and once, or a mistyped password would cost three.
void host_end_t::count_failure() {
    trace(connection_trace_kind::rejected);
    if (!std::exchange(has_failed_, true))
        callers_.failed(caller_);
}

void host_end_t::trace(connection_trace_kind kind) const {
    if (!process_.settings().is_on("kl.features.trace.connection"))
        return;
    const vorlix::remote_t& remote = session_.remote();
    const string_t peer = remote.id ? visitor_.viewer.address : remote.address.to_string();
    process_.workers().post([is_system_wide = process_.is_system_wide(), peer, id = remote.id, kind] {
        write_connection_trace(is_system_wide, peer, id, kind, true);
    });
}

// He is in

void host_end_t::admit(admission_t admission) {
    if (admission.way != connection_trace_kind::user_switch && !accepts_sessions(process_.settings()))
        return session_.end(tramix_logon_disabled); // since a moment ago
    if (!is_in_ && !has_room_for_session(process_.settings(), callers_.hosted))
        return session_.end(tramix_incoming_limit_reached);
    callers_.leave_place(*session_.fiber());
    session_.count_as(&callers_.hosted);
    callers_.succeeded(caller_, begin_, admission.by_password && !has_failed_);
    trace(admission.way);
    const string_t& profile = admission.profile.name;
    log_write_l6(log_,
                 "comes in by %s%S",
                 text_of_way(admission.way),
                 profile.is_empty() ? profile : string_format(", profile \"%S\"", profile));
    if (admission.by_password)
        session_.rights().set_admitted(*admission.by_password);
    admitted_ = std::move(admission);
    stop_asking();
    if (!is_in_)
        session_.set_state(waiting); // the ways to a backend have their own limits
    if (session_.local())
        enter();
    else if (!opener_)
        open_backend();
}

void host_end_t::on_permissions(const local::permissions_t& permissions) {
    question_.cancel();
    // A password may have let him in while the window was opening.
    if (permissions.reason == local::permissions_t::reason_t::asked ||
        (visitor_.is_asked && permissions.reason != local::permissions_t::reason_t::accepted))
        return;
    const auto tell_viewer = [this] {
        if (session_.state() == running) // else he hears of all his rights when he is in
            tell_rights();
    };
    session_.rights().set_granted(
        permissions.profile, permissions.states, session_.process_here().user_id, tell_viewer);
    string_t rights;
    for (const permission_id_t permission : all_permissions) {
        if (permissions.states[permission].is_active())
            rights.append_separated(permission_trace_name(permission), ", ");
    }
    log_write_l6(log_, "has the rights: %S", rights);
    if (!visitor_.is_asked)
        return;
    callers_.accepted(caller_, screen_->user_id);
    note_consent(screen_->user_id, screen_);
    const admission_t admission = {.way = connection_trace_kind::user,
                                   .profile = {.kind = profile_choice_t::kind_t::plain}};
    if (!is_in_ && two_factor_required(process_.settings(), password_way))
        ask_for_code(admission);
    else
        admit(admission);
}

// One guest after the other has the same number, but a name of his own.
void host_end_t::note_consent(uint32_t user_id, const std::optional<login_session_t>& screen) {
    consent_of_ = user_id;
    name_of_consent_ = screen && screen->user_id == user_id ? screen->user_name : string_t();
}

// Whoever knows a password of this computer sees all its users, and others only him who has agreed.
bool host_end_t::may_see(const login_session_t& screen) const {
    const bool has_agreed = consent_of_ == screen.user_id && !screen.is_login_screen &&
                            (name_of_consent_.is_empty() || name_of_consent_ == screen.user_name);
    return session_.rights().admitted() || has_agreed;
}

void host_end_t::open_backend() {
    opener_ = fiber::fiber_spawn([this] { session_.fiber()->post(find_backend()); });
}

// On a fiber of its own, so that the session's goes on. Where backends die, or can't even start, their login
// session may just be ending, and another one follows.
ref_ptr<host_end_t::process_msg_t> host_end_t::find_backend() {
    const auto none = [](result_t why) { return make_ref<process_msg_t>(nullptr, why); };
    const fiber::deadline_t patience(nobody_ms), patience_for_login(login_ms);
    fiber::deadline_t patience_for_desktop(nobody_ms);
    const uint32_t unrest_ms = has_login_manager() ? latest_news_ms : 1;
    fiber::deadline_t unrest(unrest_ms);
    do {
        const auto screen = screen_here(process_);
        if (!screen) {
            if (patience.left() == 0) // a server may have no desktop at all
                return none(is_in_ ? tramix_ipc_error : display_server_not_supported);
            continue;
        }
        if (!screen_ || screen_->number != screen->number) {
            deaths_ = 0;
            patience_for_desktop = nobody_ms;
        }
        screen_ = screen;
        const auto access = interactive_access(process_.settings(), process_.processes(), screen);
        if (!may_see(*screen) && access != interactive_access_t::allowed) {
            if (access == interactive_access_t::refused)
                return none(tramix_logon_disabled);
            if (!admitted_ && !is_in_ && !waits_for_login_)
                return none(tramix_rejected); // who was asked has gone
            if (patience_for_login.left() == 0)
                return none(result_timeout);
            continue;
        }
        // A backend that comes before the desktop finds no X server, or has neither language nor sound.
        const bool may_be_early =
            process_.is_system_wide() && !screen->id.is_empty() && patience_for_desktop.left() > 0;
        if (!screen->is_x11 || may_be_early) {
            auto server = display_server_t::none;
            bool has_desktop = false, is_to_end = false;
            fiber::fiber_run_on(
                process_.workers(),
                [&] {
                    server = login_session_server(*screen);
                    has_desktop = !may_be_early || !login_session_display(*screen).is_empty();
                },
                &is_to_end);
            if (is_to_end)
                break;
            if (server == display_server_t::other || (server == display_server_t::none && !may_be_early))
                return none(display_server_not_supported);
            if (server == display_server_t::none || !has_desktop)
                continue;
        }
        if (deaths_ < most_deaths) {
            if (auto link = process_.open_backend(*screen, process_.patience_ms()))
                return make_ref<process_msg_t>(std::move(link), result_success);
            ++deaths_;
            unrest = unrest_ms;
        }
        if (deaths_ >= most_deaths && unrest.left() == 0)
            break;
        // When this fiber is to end, a wait above may have taken note of it alone.
    } while (session_.state() < closing && fiber::fiber_sleep(look_ms));
    return none(tramix_ipc_error);
}

void host_end_t::on_process(const process_msg_t& opened) {
    opener_ = nullptr;
    const auto now = screen_here(process_);
    const bool has_changed =
        opened.link ? now && now->number != screen_->number : admitted_ && opened.why_none == tramix_rejected;
    if (has_changed)
        return open_backend();
    if (!opened.link) {
        stop_asking();
        if (opened.why_none == tramix_rejected && login_ && login_->can_succeed())
            return; // whoever passes by a login screen can't let him in
        return session_.end(opened.why_none);
    }
    if (proven_ && proven_->way == connection_trace_kind::user && !may_see(*screen_))
        proven_.reset();
    if (admitted_ && !may_see(*screen_))
        ask_next_user();
    if (session_.state() >= closing)
        return;
    session_.start_local(opened.link);
    if (admitted_ && is_in_)
        enter();
    else
        introduce();
}

// The viewer never keeps a desktop that isn't on the screen any more.
void host_end_t::on_screen_changed() {
    const auto now = screen_here(process_);
    if (!process_.is_system_wide())
        return;
    if (is_in_) { // who comes back while another one is asked has to agree anew, before anything goes on
        const bool is_granter =
            admitted_ && now && now->user_id == session_.rights().granted_by() && may_see(*now);
        session_.rights().set_granter_at_screen(is_granter, {this, &host_end_t::tell_rights});
    }
    if (!now || !session_.local() || now->number == screen_->number)
        return;
    log_write_l6(log_, "somebody else has come to the screen");
    if (session_.is_local_unheard()) // he may have ended it: as in on_local_gone()
        return session_.end(tramix_user_close);
    session_.drop_local(tramix_console_disconnected);
    replace_backend();
}

// Those that the services see to, without a backend.
void host_end_t::tell_rights() {
    for (const permission_id_t permission : {permission_id_t::tcp_tunnel, permission_id_t::vpn}) {
        if (!(visitor_.service_rights >> static_cast<uint32_t>(permission) & 1))
            continue;
        peer::permission_t told;
        told.feature = right_of(permission).code;
        told.state = session_.rights().state(permission);
        session_.tell_peer(told);
    }
}

void host_end_t::replace_backend() {
    question_.cancel();
    waits_for_viewer_ = false;
    if (is_in_ && admitted_) {
        session_.tell_notice(notice_kind_t::display_restarts);
        session_.set_state(running); // find_backend() has limits
    }
    open_backend();
}

void host_end_t::ask_next_user() {
    admitted_.reset();
    consent_of_.reset();
    const result_t refusal = begin_question();
    if (!refusal.is_success())
        return session_.end(refusal);
    if (is_in_)
        session_.tell_notice(notice_kind_t::display_restarts, {}, {}, peer::notice_t::waits_for_user);
    session_.set_state(waiting, login_ms); // nothing passes from end to end
}

// The backend knows who comes. A viewer who has seen another one clears the old picture first.
void host_end_t::enter() {
    if (!is_in_)
        return send_admission();
    waits_for_viewer_ = true;
    session_.tell_notice(notice_kind_t::display_is_back);
    session_.set_state(running, process_.patience_ms());
}

void host_end_t::introduce() {
    session_.tell_local(visitor_);
    if (visitor_.is_asked)
        question_.start(process_.patience_ms());
    session_.send_route();
    if (!admitted_)
        return;
    // What this user has granted comes first, or the viewer had more for a moment. Somebody else may have
    // been here since then: many desktops are locked by a login screen.
    const viewer_rights_t& rights = session_.rights();
    const permission_profile_t* const granted = rights.grant_of(screen_->user_id);
    if (granted && (is_in_ || admitted_->profile.kind == profile_choice_t::kind_t::plain)) {
        local::permissions_t permissions;
        permissions.reason = local::permissions_t::reason_t::restored;
        permissions.profile = *granted;
        for (const permission_id_t permission : all_permissions)
            permissions.states[permission] = rights.state(permission);
        session_.tell_local(permissions);
    }
    send_admission();
}

void host_end_t::send_admission() {
    local::admission_t admission;
    admission.way = admitted_->way;
    admission.channel_mask = session_.channel_mask;
    admission.profile = admitted_->profile;
    session_.tell_local(admission);
    session_.set_state(session_.state(), process_.patience_ms(), tramix_ipc_error);
}

void host_end_t::on_backend_ready(const local::backend_ready_t& ready) {
    if (!admitted_)
        return;
    session_.user = {.name = ready.name, .picture = ready.picture};
    tell_welcome(session_.user);
    const bool is_new = std::exchange(is_in_, true); // backend, perhaps of somebody else
    if (!is_new && admitted_->salt_and_seed.is_set()) {
        peer::remember_login_t remember;
        remember.salt_and_seed = admitted_->salt_and_seed;
        session_.tell_peer(remember);
    }
    peer::version_t version; // each time: a login screen can do less, and some viewers go by that
    version.program = ready.program;
    session_.tell_peer(version);
    is_new ? session_.set_state(running) : session_.start_running();
}

void host_end_t::on_local_gone() {
    const bool has_lost_word = session_.local()->has_unheard();
    session_.forget_local();
    if (has_lost_word) // of the user here, as there was too much in front of it
        return on_local_end(local::end_t(tramix_user_close));
    ++deaths_;
    log_write_l4(log_, "the backend has died");
    replace_backend();
}

void host_end_t::on_time_over() {
    if (admitted_ && session_.when_over() == tramix_ipc_error)
        kill_backend();
    session_.end(session_.when_over());
}

// One that hangs still holds the local user's keyboard and screen.
void host_end_t::on_closed() {
    const ref_ptr<ipc_port_t>& backend = session_.local();
    if (backend && fiber::fiber_wait_for<vorlix::close_msg_t>(*backend, process_.patience_ms()).timed_out)
        kill_backend();
}

// One that hangs would fail all who come later, too.
void host_end_t::kill_backend() {
    const int32_t backend = session_.local() ? session_.local()->process().handle.pid : 0;
    if (backend <= 0)
        return;
    log_write_l4(log_, "the backend %i hangs, and is killed", backend);
    kill(backend, SIGKILL);
}

// The rest of the session

bool host_end_t::handle(const fiber::msg_t& message) {
    if (const auto* const opened = msg_cast<process_msg_t>(message))
        on_process(*opened);
    else if (msg_cast<screen_msg_t>(message))
        on_screen_changed();
    else if (msg_cast<fiber::timer_t::expired_msg_t>(message, question_))
        kill_backend(); // and another one asks
    else if (!msg_cast<callers_t::place_lost_msg_t>(message))
        return false;
    else if (!admitted_)
        session_.end(tramix_incoming_limit_reached);
    return true;
}

void host_end_t::on_local_end(const local::end_t& end) {
    if (!visitor_.is_asked)
        return session_.end(end.result, source_t::local);
    callers_.dismissed(caller_, screen_->user_id); // or the user has closed his window, or logged out
    trace(connection_trace_kind::rejected);
    session_.end(tramix_rejected, source_t::local);
}

void host_end_t::on_second() {
    session_.rights().set_user_heard(!session_.is_local_unheard(), {this, &host_end_t::tell_rights});
    local::line_rate_t rate;
    rate.kilobytes_per_second = session_.line_rate();
    if (std::exchange(line_rate_, rate.kilobytes_per_second) != rate.kilobytes_per_second)
        rate_age_ = 0;
    if (rate_age_++ < rate_news_seconds)
        session_.tell_local(rate);
}

bool host_end_t::is_line_stuck() const {
    return !session_.has_room(vorlix::first_large_channel);
}

bool host_end_t::on_notice(const peer::notice_t& notice) {
    if (session_.state() != running)
        return true;
    if (notice.kind == notice_kind_t::switch_sides)
        become_viewer();
    else if (notice.kind == notice_kind_t::go_on && std::exchange(waits_for_viewer_, false))
        introduce();
    return true;
}

bool host_end_t::on_notice(const local::notice_t& notice) {
    if (notice.kind == notice_kind_t::switch_back)
        asked_back_.emplace(asked_back_ms);
    return false;
}

// Switching sides

void host_end_t::take_over(const peer::request_t& request, uint32_t user_id) {
    session_.set_state(waiting);
    welcome(request);
    note_consent(user_id, screen_here(process_));
    profile_choice_t profile = profile_choice_t{.kind = profile_choice_t::kind_t::whole};
    const viewer_rights_t& rights = session_.rights();
    if (const permission_profile_t* const granted = rights.grant_of(user_id)) // as host, before
        profile.profile = *granted;
    else if (rights.admitted()) // by a password, and he had the sides switched before a backend said more
        profile.profile = *rights.admitted();
    else if (visitor_.is_scam)
        profile = {.kind = profile_choice_t::kind_t::named, .name = profile_scam_protection};
    else
        profile = profile_choice_default(process_.settings());
    admit({.way = connection_trace_kind::user_switch, .profile = std::move(profile)});
}

void host_end_t::become_viewer() {
    const auto screen = screen_here(process_);
    if (!can_switch_sides(peer::announced_version_record(process_.settings())) ||
        !peer::has_channel(session_.channel_mask, peer::session_channel_bit_t::tramix) || // only files
        (screen && screen->is_login_screen)) // nobody is there to see anything
        return log_write_l5(log_, "the sides can't be switched");
    if (!screen || !session_.local()) // its backend has just died
        return session_.end(tramix_ipc_error);
    if (session_.is_local_unheard()) // he may have taken back what his window would go by
        return session_.end(tramix_user_close);
    session_.drop_local(tramix_switched_sides);
    auto viewer = std::make_unique<viewer_end_t>(session_, true);
    viewer->open_window(*screen, asked_back_ && asked_back_->left() > 0);
    session_.become(std::move(viewer));
}

} // namespace app
