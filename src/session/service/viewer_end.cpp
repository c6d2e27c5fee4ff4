#include "session/service/viewer_end.h"

#include "base/text/format.h"
#include "security/rights.h"
#include "session/service/admission_rules.h"
#include "session/service/host_end.h"

namespace app {

using notice_kind_t = peer::notice_kind_t;

namespace {

constexpr uint32_t welcome_ms = 60000;
constexpr uint32_t switch_ms = 90000; // a window opens over there

// Long enough for a line that only stumbles. The connection ends when it has been silent for half a minute.
constexpr uint32_t most_silent_seconds = 4;

} // namespace

bool can_switch_sides(const peer::version_record_t& program) {
    return program.capabilities.has(peer::capability_t::switch_sides);
}

viewer_end_t::viewer_end_t(service_session_t& session, bool was_host)
    : service_end_t(session), was_host_(was_host) {}

viewer_end_t::~viewer_end_t() {
    const fiber::fiber_quit_guard_t opener(opener_);
}

std::vector<service_route_t> viewer_end_t::routes() {
    using source_t = service_route_t::source_t;
    constexpr source_t peer = source_t::peer, local = source_t::local;
    return {
        make_route<peer::welcome_t>(peer, connecting | waiting | running, {this, &viewer_end_t::on_welcome}),
        make_route<peer::login_question_t>(peer, waiting, {this, &viewer_end_t::on_login_question}),
        make_route<peer::code_question_t>(peer,
                                          waiting,
                                          [this](const auto&) {
                                              if (is_too_much())
                                                  return;
                                              local::login_question_t asked;
                                              asked.kind = local::login_question_t::kind_t::code;
                                              session_.tell_local(asked);
                                          }),
        make_route<peer::remember_login_t>(peer,
                                           waiting,
                                           [this](const auto& remember) {
                                               local::keep_token_t token;
                                               token.token = remember.salt_and_seed;
                                               session_.tell_local(token);
                                           }),
        make_route<peer::version_t>(peer, waiting | running, {this, &viewer_end_t::on_version}),
        make_route<peer::permission_t>(
            peer,
            running,
            [this](const auto& permission) {
                if (const right_t* const right = find_right_by_code(permission.feature))
                    session_.rights().set_state(right->permission, permission.state);
            }),
        make_route<peer::request_t>(peer, running, {this, &viewer_end_t::become_host}),
        make_route<local::login_answer_t>(local, waiting, {this, &viewer_end_t::on_login_answer}),
        make_route<local::code_answer_t>(local, waiting, {this, &viewer_end_t::on_code_answer}),
    };
}

// Each of these words gives the window's thread something to do, and a host can go on for ever.
bool viewer_end_t::is_too_much() {
    constexpr uint32_t most_words = 100;
    return ++words_ > most_words;
}

// --- The login

void viewer_end_t::on_connected() {
    session_.send_route();
    send_request();
}

void viewer_end_t::send_request() {
    service_process_t& process = session_.process();
    const auto client = process.node().client();
    peer::request_t request;
    request.viewer_id = client->id();
    request.address = client->alias();
    if (request.address.is_empty())
        request.address = client->id() ? string_format("%u", client->id()) : string_t("-");
    request.name = session_.user.name;
    request.picture = session_.user.picture;
    request.program = peer::announced_version_record(process.settings());
    request.channel_mask = session_.channel_mask;
    session_.tell_peer(request);
    session_.set_state(connecting, welcome_ms);
}

void viewer_end_t::on_welcome(const peer::welcome_t& welcome) {
    if (is_too_much())
        return;
    log_write_l6(log_, "speaks version %u with %u", welcome.version, welcome.host_id);
    known_.host = person(welcome.host_id, welcome.address, welcome.name, welcome.picture);
    if (was_host_ && !known_.host.is_verified) // nobody has typed an address
        known_.host.address = session_.remote().address.host_text();
    if (session_.state() != running) // else its process has told more exactly what it can do
        known_.program = welcome.program;
    session_.tell_local(known_);
    if (session_.state() != connecting) // once more, now that he is in, and for each user whom he sees then:
        return;                         // with name and picture
    if (was_host_)                      // this window has still to hear of it
        session_.send_route();
    session_.set_state(waiting); // the host knows for how long
}

void viewer_end_t::on_login_question(const peer::login_question_t& question) {
    if (is_too_much())
        return;
    const blob_t& fingerprint = session_.remote().fingerprint;
    const blob_t own = session_.process().node().client()->identity().fingerprint();
    local::login_question_t asked;
    asked.context = peer::login_context(question.random, fingerprint, own);
    asked.salts = question.salts;
    asked.host_fingerprint = fingerprint;
    asked.viewer_fingerprint = own;
    asked.host_id = session_.remote().id;
    asked.may_remember = question.may_remember;
    asked.flags = question.flags;
    session_.tell_local(asked);
}

void viewer_end_t::on_login_answer(const local::login_answer_t& answer) {
    peer::login_answer_t told;
    told.answer = answer.answer;
    told.remember = answer.remember;
    session_.tell_peer(told);
}

void viewer_end_t::on_code_answer(const local::code_answer_t& answer) {
    peer::code_answer_t told;
    told.code = answer.code;
    session_.tell_peer(told);
}

// Again when the host has a new process, which can do more, or less: one with an administrator's rights has
// Ctrl + Alt + Del, and nobody has to ask for them any more.
void viewer_end_t::on_version(const peer::version_t& version) {
    const bool is_again = session_.state() == running;
    if (is_again && is_too_much())
        return;
    start_.program = known_.program = version.program;
    if (is_again)
        return session_.tell_local(known_);
    session_.add_features();
    start_.channel_mask = session_.channel_mask;
    session_.tell_local(start_);
    session_.start_running();
}

// --- The rest of the session

void viewer_end_t::on_local_end(const local::end_t& end) {
    session_.end(end.result, service_route_t::source_t::local);
}

void viewer_end_t::on_local_gone() {
    session_.end(tramix_ipc_error, service_route_t::source_t::local);
}

void viewer_end_t::on_time_over() {
    if (std::exchange(is_switching_, false)) {
        session_.set_state(running); // the host doesn't want to, and all stays as it is
        session_.tell_local(local::notice_t(notice_kind_t::switch_sides));
    } else {
        session_.end(session_.when_over());
    }
}

void viewer_end_t::on_second() {
    words_ = 0;
    silent_seconds_ = session_.connection().is_silent() ? silent_seconds_ + 1 : 0;
}

bool viewer_end_t::is_line_stuck() const {
    return silent_seconds_ >= most_silent_seconds;
}

// The frontend switches back without a question: only who has been seen before has agreed to it.
bool viewer_end_t::on_notice(const peer::notice_t& notice) {
    const bool is_stranger = notice.kind == notice_kind_t::switch_back && !was_host_;
    if (is_stranger)
        log_write_l4(log_, "a host that was never the viewer wants to switch back");
    return is_stranger || is_too_much();
}

bool viewer_end_t::on_notice(const local::notice_t& notice) {
    const bool is_switch = notice.kind == notice_kind_t::switch_sides && session_.state() == running;
    if (is_switch)
        begin_switch();
    return is_switch;
}

// --- Switching sides: the host opens a window, and then asks as a viewer does. Only now is that let through.

void viewer_end_t::begin_switch() {
    // Whoever works at a remote desktop has no screen here: somebody else would be asked for his.
    const auto screen = screen_here(session_.process());
    const bool has_screen = screen && screen->user_id == session_.process_here().user_id;
    const config_store_t& settings = session_.process().settings();
    if (!has_screen || !has_room_for_session(settings, session_.callers().hosted) ||
        !can_switch_sides(start_.program) || !can_switch_sides(peer::announced_version_record(settings))) {
        log_write_l5(log_, "the sides can't be switched");
        return session_.tell_local(local::notice_t(notice_kind_t::switch_sides));
    }
    is_switching_ = true;
    session_.tell_notice(notice_kind_t::switch_sides);
    session_.set_state(running, switch_ms);
}

void viewer_end_t::become_host(const peer::request_t& request) {
    if (!std::exchange(is_switching_, false))
        return log_write_l4(log_, "the host wants to be the viewer, and nobody has asked for that");
    const uint32_t user = session_.process_here().user_id;
    session_.drop_local(tramix_switched_sides);
    auto host = std::make_unique<host_end_t>(session_, callers_t::key_t(session_.remote()));
    host_end_t& its = *host;
    session_.become(std::move(host));
    its.take_over(request, user);
}

void viewer_end_t::open_window(const login_session_t& screen, bool is_asked_for) {
    // What a viewer copies goes to the host by itself. Whoever couldn't see that before doesn't get it by
    // showing his own screen.
    const auto is_kept = [&, granted = session_.rights().granted()](permission_id_t right) {
        return !is_asked_for && !(granted && granted->has(right));
    };
    start_.keeps_clipboard = is_kept(permission_id_t::clipboard);
    start_.keeps_copied_files = is_kept(permission_id_t::clipboard_files);
    // What the session is for was the other user's wish, and a window begins by itself what it is for.
    session_.channel_mask &= ~static_cast<uint32_t>(peer::session_channel_bit_t::vpn);
    session_.count_as(&session_.callers().viewed);
    session_.set_state(connecting);
    opener_ = fiber::fiber_spawn([this, screen, is_asked_for] {
        service_process_t& process = session_.process();
        session_.fiber()->post(make_ref<process_msg_t>(
            process.open_window(screen, is_asked_for, process.patience_ms()), tramix_ipc_error));
    });
}

bool viewer_end_t::handle(const fiber::msg_t& message) {
    const auto* const opened = msg_cast<process_msg_t>(message);
    if (!opened)
        return false;
    opener_ = nullptr;
    if (opened->link) {
        session_.start_local(opened->link);
        session_.send_route();
        send_request();
    } else {
        session_.end(opened->why_none);
    }
    return true;
}

} // namespace app
