/*
 * Carries one viewing session from its first attempt to its end, whether it dials a host, takes
 * over a ready line or plays a recording. Work is divided among three ports: control_ connects,
 * logs in and ends links, port_ shares the strand on which records and features run, and ui_
 * speaks to the window. A start record makes the session live; from then on permissions and
 * settings are compared to decide what to ask of the host. State that several threads read, such
 * as the current link, the start time and the permissions, lies under mutex_. Ends are passed to
 * finish(), which either closes the session or plans another attempt after a restart.
 */
#include "session/viewer/session.h"

#include <algorithm>
#include <utility>

#include "base/system/clocks.h"
#include "base/text/utf8.h"
#include "channels/chat.h"
#include "channels/clipboard.h"
#include "security/account_info.h"
#include "session/viewer/usage_events.h"
#include "session/viewer/viewer_features.h"

namespace app {

using peer::capability_t;
using peer::notice_kind_t;

namespace {

// The token with which the viewer comes back ends after that time.
constexpr uint64_t restart_patience_ms = 30 * 60 * 1000;
// In microseconds, unlike the patience above: 10 s between attempts. Over 30 minutes that makes
// room for about 180 of them, fewer if the attempts themselves take long.
constexpr uint64_t attempt_pause_us = 10 * 1000 * 1000;

const session_notice_t display_restarts = {.kind = session_notice_t::waits,
                                           .drawing = "monitor_waiting",
                                           .title = "kl.dlg.closed.backend_fault.title",
                                           .text = "kl.dlg.closed.backend_fault.message"};
const session_notice_t line_is_silent = {.kind = session_notice_t::waits,
                                         .drawing = "monitor_waiting",
                                         .title = "kl.dlg.closed.backend_fault.title",
                                         .text = "kl.dlg.line_silent.msg"};
const session_notice_t waits_for_consent = {.kind = session_notice_t::waits,
                                            .drawing = "monitor_waiting",
                                            .title = "kl.dlg.elevation.wait_for_auth.title",
                                            .text = "kl.dlg.elevation.wait_for_auth.msg"};
const session_notice_t waits_for_next_user = {.kind = session_notice_t::waits,
                                              .drawing = "monitor_waiting",
                                              .title = "kl.dlg.wait_for_accept.title",
                                              .text = "kl.dlg.wait_for_accept.msg"};
// The form for a host where nothing more can be asked. on_notice() copies it and changes the text
// and the retry action where elevation is possible.
const session_notice_t cannot_capture = {.kind = session_notice_t::stuck,
                                         .drawing = "monitor_unplugged",
                                         .title = "kl.dlg.closed.desk_access_denied.title",
                                         .text = "kl.dlg.closed.desk_access_denied.message_wait"};
const session_notice_t no_screen = { // at all, as with other display servers than X
    .kind = session_notice_t::stuck,
    .drawing = "monitor_unplugged",
    .title = "kl.dlg.closed.err_display_server_not_supported.title",
    .text = "kl.dlg.closed.err_display_server_not_supported.message"};

bool is_way_in(const local::login_question_t& question) { // for who doesn't know a password
    using enum peer::login_question_t::flags_t;
    constexpr uint32_t with_window = user_could_accept | user_could_accept_here; // which isn't open
    // The second test fails only if both bits are set. With user_may_accept and user_could_accept
    // the masked value is one bit short of with_window, so there is a way in; with
    // user_could_accept_here added it equals with_window, and there is none.
    return (question.flags & user_may_accept) && (question.flags & with_window) != with_window;
}

// Some hosts have a command of its own for the clipboard without its files.
session_command_t command_for(const right_t& right, const peer::version_record_t& host) {
    // Applied just before sending. The bookkeeping in there_ stays under the right's own command,
    // so it doesn't depend on what the host can do.
    const bool is_split = host.capabilities.has(peer::capability_t::clipboard_split);
    return right.command == session_command_t::clipboard && is_split ? session_command_t::clipboard_text
                                                                     : right.command;
}

} // namespace

// Typed "box\np" becomes "box/np", which sets never_asks and leaves "box" as text. The backslashes
// have to be turned first, or the suffix wouldn't be recognised in that spelling.
typed_address_t::typed_address_t(char_view_t typed) {
    constexpr char_view_t wait_for_user = "/np";
    std::string plain = utf8_plain(typed);
    std::ranges::replace(plain, '\\', '/');
    never_asks = plain.ends_with(wait_for_user);
    if (never_asks)
        plain.resize(plain.size() - wait_for_user.size());
    text = plain;
    // The endpoint is read from what stands before the first slash, or from the whole if there is
    // none, while text keeps the rest. The usual port is added only to a network endpoint that
    // names no port itself.
    if (endpoint_parse(char_view_t(plain).substr(0, plain.find('/')), endpoint) && endpoint.is_network() &&
        endpoint.ports().empty())
        endpoint.add_port(vorlix::usual_port);
}

// One for each attempt to reach the other computer, or a recording.
struct session_t::link_t {
    // The members depend on each other in the order of their declaration: service refers to *line,
    // and peer is built on service. Reordering them would bind a reference through a pointer that
    // isn't set yet.
    explicit link_t(std::unique_ptr<ipc_channel_t> its_line) : line(std::move(its_line)), service(*line) {}
    explicit link_t(recording_player_t& player) : service(player) {}

    // Null for a recording, where the player itself is the service. close_link() tells by this
    // whether to stop a line or the player.
    const std::unique_ptr<ipc_channel_t> line;
    packet_sender_t& service;
    session_channel_t peer{service};
};

// --- Its life

session_t::session_t(const surroundings_t& surroundings, session_window_t& window, call_t call)
    : session_t(surroundings, window, std::move(call), {}) {}

// Here call_ stays empty. Without an address, retry() does nothing once this link has ended.
session_t::session_t(const surroundings_t& surroundings, session_window_t& window, link_end_t link)
    : session_t(surroundings, window, {}, std::move(link)) {}

session_t::session_t(const surroundings_t& surroundings, session_window_t& window, call_t call,
                     link_end_t link)
    : surroundings_(surroundings), process_{.settings = surroundings.settings,
                                            .pool = surroundings.pool,
                                            .ui = surroundings.ui,
                                            .x11 = surroundings.x11},
      window_(window), call_(std::move(call)), strand_(surroundings.pool.workers()), ui_(surroundings.ui),
      control_(surroundings.pool.executor()), port_(strand_),
      opening_(std::make_shared<msg_port_t>(surroundings.pool.executor())),
      login_(surroundings.settings, call_.password),
      next_attempt_([this] { control_.post([this] { connect(); }); }),
      choices_(surroundings.settings, [this] { check_settings(); }) {
    if (call_.view_mode)
        settings_.view_mode.set_for_now(*call_.view_mode);
    if (!call_.recording.is_empty())
        settings_.show_remote_cursor.set_for_now(1); // always: one wants to see what was done
    ui_.open();
    // A call of check_settings() that came while ui_ was still closed would have left the counter
    // above zero without a job to reset it, and later calls would then post nothing. Hence the
    // reset after ui_.open().
    checks_ = 0; // a setting may have changed before
    control_.open();
    port_.open();
    opening_->open();
    // The player gets the same strand as a line would, so the handlers of a recording run under
    // the same rules as those of a host.
    if (!call_.recording.is_empty())
        player_ = std::make_unique<recording_player_t>(
            call_.recording,
            strand_,
            recording_player_t::screen_t{
                .on_open = {this, &session_t::on_recording},
                .on_end = [this](result_t why) { end_with(current_link().get(), why); },
                .on_rewind = [this] { screen_->renew(); },
                .hold = [this](bool on) { screen_->hold(on); }});
    feature_session_t& self = *this;
    screen_ = std::make_unique<viewed_screen_t>(
        viewed_screen_t::owner_t{.session = self,
                                 .settings = settings_,
                                 .window = window_,
                                 .on_picture = [this] { set_state(connection_state_t::running); },
                                 .on_broken = [this] { on_broken(); }});
    feature_list_t features = {
        [this](feature_session_t& session) { return std::make_unique<viewer_input_t>(session, settings_); }};
    // The input comes first in the list, before the features from outside. input_ is a plain
    // pointer into features_, which owns it, and the guests can be looked up only when the whole
    // set exists.
    features.insert(features.end(), surroundings.features.begin(), surroundings.features.end());
    features_ = std::make_unique<feature_set_t>(self, features);
    input_ = features_->find<viewer_input_t>();
    input_->set_guests(features_->find_all<pointer_guest_t>());

    // Posted before any work on control_ begins, so the window hears of connecting before whatever
    // that work reports.
    tell_window([](session_window_t& shown) {
        shown.show_connection_state(connection_state_t::connecting, result_success);
    });
    // These posts stand last because the work may start on another thread at once, and it uses
    // screen_, features_ and input_.
    if (player_) {
        control_.post([this] { play(); });
    } else if (link.is_valid()) {
        // The end can be moved out just once, so the job holds it by a shared pointer, which
        // leaves the lambda itself copyable.
        const auto end = std::make_shared<link_end_t>(std::move(link));
        control_.post([this, end] { use_link(std::move(*end)); });
    } else {
        control_.post([this] { connect(); });
    }
}

// The order matters. Window work stops first, then the timer, which would post to control_, then
// the ports that open and control links. What is left to do with the link runs on the pool while
// this thread waits, as nothing on control_ can compete with it any more.
session_t::~session_t() {
    ui_.close();
    screen_->end();
    next_attempt_.stop();
    opening_->close();
    control_.close();
    surroundings_.pool.call_wait([this] {
        if (const auto current = current_link())
            current->service.send(local::end_t(tramix_user_close));
        close_link();
    });
    // close_link() has posted the ended stage to port_, which runs on this strand. The empty job
    // waits behind it; if port_ were closed straight away, the features might miss that stage.
    strand_.send([] {}); // the features have heard of the end
    port_.close();
}

// Unlike the destructor, this doesn't wait: the state is closed at once, so is_live() turns false,
// and the link is taken down later on control_.
void session_t::end() {
    ui_.close();
    screen_->end();
    input_->release();
    next_attempt_.stop();
    set_state(connection_state_t::closed, tramix_user_close);
    control_.post([this] {
        back_until_ms_ = 0;
        // Stopped a second time, because a finish() that was already running on control_ may have
        // started the timer after the first stop. With back_until_ms_ at zero, no later one will
        // start it.
        next_attempt_.stop();
        if (const auto current = current_link())
            current->service.send(local::end_t(tramix_user_close));
        close_link();
    });
}

void session_t::retry() {
    if (state() != connection_state_t::closed || call_.address.is_empty())
        return;
    // Set before the post, so that a second press finds the state changed and doesn't dial twice.
    set_state(connection_state_t::connecting);
    control_.post([this] { connect(); });
}

void session_t::play() {
    const auto opened = std::make_shared<link_t>(*player_);
    {
        const std::lock_guard guard(mutex_);
        link_ = opened;
    }
    // The link is published first, since on_end looks for the current link, and the player starts
    // last, since a record that came before its handlers would find none. use_link() keeps the
    // same order.
    add_handlers(*opened);
    player_->start();
}

void session_t::connect() {
    // Also raises link_number_, even if there is no link, so the answer to an earlier open_link()
    // is ignored when it arrives late. It has to come before route_ is cleared, because
    // close_link() still reads the route of the old connection.
    close_link();
    login_.begin();
    {
        const std::lock_guard guard(mutex_);
        route_ = nullptr; // that of the last connection
    }
    const typed_address_t address(call_.address);
    // With no link current after close_link(), the nullptr matches in finish() and the failure is
    // reported.
    if (!address.endpoint.is_set())
        return finish(nullptr, result_invalid_address);
    // The answer may arrive after the session is gone. It therefore holds the port by a shared
    // pointer and touches the session only within the posted job; the destructor closes that port
    // before the members go.
    surroundings_.open_link([this, answers = opening_, number = link_number_](link_end_t end) {
        const auto opened = std::make_shared<link_end_t>(std::move(end));
        answers->post([this, opened, number] {
            if (number == link_number_) // nobody has ended the call meanwhile
                call(std::move(*opened));
        });
    });
}

void session_t::call(link_end_t end) {
    // Null if the end was invalid; use_link() has then already finished the attempt, so there is
    // nothing to report here.
    const auto opened = use_link(std::move(end));
    if (!opened)
        return;
    const local::person_t owner = surroundings_.owner();
    ipc::session_request_t request;
    request.address = typed_address_t(call_.address).endpoint;
    request.name = owner.name;
    request.picture = owner.picture;
    request.channel_mask = call_.channel_mask;
    request.token = account_token(surroundings_.settings);
    note_usage(request);
    opened->service.send(request);
}

std::shared_ptr<session_t::link_t> session_t::use_link(link_end_t end) {
    if (!end.is_valid()) {
        finish(nullptr, tramix_ipc_error);
        return nullptr;
    }
    const auto opened = std::make_shared<link_t>(
        std::make_unique<ipc_channel_t>(surroundings_.pool, std::move(end), strand_));
    // The handler gets the link's bare address, which finish() compares but doesn't dereference.
    // Holding a shared pointer here would make the link keep itself alive through its own line.
    opened->line->set_handler([this, id = opened.get()] { end_with(id, tramix_ipc_error); });
    room_ = UINT16_MAX; // the last line may have been full when it was lost
    {
        const std::lock_guard guard(mutex_);
        link_ = opened;
    }
    add_handlers(*opened);
    opened->line->start();
    return opened;
}

void session_t::close_link(result_t reason) {
    // Counted before the check for a link, so that an opening still under way is cancelled too.
    ++link_number_;
    std::shared_ptr<link_t> old;
    bool has_begun = false;
    {
        const std::lock_guard guard(mutex_);
        // The link and the start time are taken out in one step under the lock: from here the
        // session isn't live, and a second call finds nothing to stop. The stop itself happens
        // outside the lock, because it waits for handlers that may need mutex_.
        old = std::exchange(link_, nullptr);
        has_begun = std::exchange(start_ms_, 0) != 0;
    }
    if (!old)
        return;
    // Only a session that had started is noted, and a recording isn't. The route may be unknown,
    // in which case the last argument is empty.
    if (const auto last_route = route(); has_begun && !player_)
        note_settings(settings_,
                      call_.channel_mask,
                      locked(channel_mask_),
                      last_route ? std::optional(last_route->is_direct) : std::nullopt);
    old->line ? old->line->stop() : player_->stop(); // when that returns, no handler runs
    // On the strand, as with other calls to the features, and after the stop, so no record of the
    // old link can follow the ended stage.
    port_.post([this, reason] {
        features_->set_stage(session_feature_t::stage_t::ended, reason);
        stop_features(); // the screen's samples take hundreds of MB, and the window may stay for days
    });
}

// `from` is the link that has ended, or none where there never was one. Of a link's end one often hears
// twice.
void session_t::finish(const link_t* from, result_t result) {
    // The first report takes the link away, so a second one with the same address no longer
    // matches and is dropped. A nullptr passes only while there is no link, as when opening one
    // has failed.
    if (current_link().get() != from)
        return;
    // The restart that he has asked for ends the host's service, at times before that has told of it. While
    // he is in, he has a token for nothing else.
    const bool is_told = result.category == result_category_t::tramix && result != tramix_quit;
    // Has to be asked before close_link(), which resets the start time and so makes is_live()
    // false.
    if (!is_told && is_live() && login_.has_restart_token())
        result = tramix_restarting;
    log_write_l6(log_, "ended: %S", result.to_string());
    close_link(result);
    if (result == tramix_auth_failed)
        login_.refuse();
    // has_begun_ belongs to the window's thread. Until begin(true) sets it again, apply_settings()
    // does no more than update the status.
    ui_.post([this] { has_begun_ = false; });

    if (result == tramix_restarting)
        back_until_ms_ = monotonic_ms() + restart_patience_ms;
    // Once a restart has set the deadline, a failure of another kind leads to a new attempt too,
    // as long as the token is there. With the restart at 0 ms the deadline is 1,800,000: an
    // attempt that fails at 1,795,000 still starts the timer, but the next one, after 1,805,000,
    // closes the session.
    if (monotonic_ms() < back_until_ms_ && login_.has_restart_token()) {
        next_attempt_.start_once(attempt_pause_us);
        return set_state(connection_state_t::restarting, tramix_restarting);
    }
    back_until_ms_ = 0;
    set_state(connection_state_t::closed, result);
}

// The way for handlers to end a link. finish() stops the line and waits until no handler runs, so
// a handler that called it directly would wait for itself.
void session_t::end_with(const link_t* from, result_t result) {
    control_.post([this, from, result] { finish(from, result); });
}

void session_t::set_state(connection_state_t state, result_t reason) {
    using enum connection_state_t;
    // Held until the job for the window has been posted. If it were released before, two threads
    // could change state_ in one order and tell the window in the other.
    const std::lock_guard guard(mutex_); // the window hears of them in this order
    // Each attempt to come back looks like any other, but the user has a dialog already.
    if (state_ == restarting && state == connecting)
        return;
    // The user over there may let him in before the login has got that far here.
    if (start_ms_ && (state == connecting || state == waiting_for_user))
        return;
    // One for files or the VPN alone has no image.
    if (state == waiting_for_image && !peer::has_channel(channel_mask_, peer::session_channel_bit_t::tramix))
        state = running;
    state_ = state;
    // The job gets the state by value, since state_ may have moved on by the time it runs. cover_
    // belongs to the window's thread, and a newly shown state replaces whatever notice stood
    // there.
    tell_window([this, state, reason](session_window_t& window) {
        cover_ = cover_t::nothing;
        if (state == closed && reason == tramix_switched_sides)
            window.close();
        else
            window.show_connection_state(state, reason);
    });
}

void session_t::tell_window(callable_t<void(session_window_t&)> call) {
    ui_.post([this, call = std::move(call)] { call(window_); });
}

// --- What the service says

void session_t::add_handlers(link_t& link) {
    // The handlers run on the strand. What concerns login_ or the end of a link is therefore
    // passed on to control_, while features and permissions are dealt with on the spot, in the
    // order of the records.
    packet_sender_t& service = link.service;
    const link_t* const id = &link;
    service.add_handler(
        record_handler<local::end_t>([this, id](const auto& end) { end_with(id, end->result); }));
    service.add_handler(record_handler<local::host_t>([this](const auto& known) {
        {
            const std::lock_guard guard(mutex_);
            host_ = known->host;
            program_ = known->program;
        }
        // Once live, the features are past the asking stage and mustn't be set back to it; news of
        // the host can then only change which settings apply.
        is_live() ? check_settings() : features_->set_stage(session_feature_t::stage_t::asking);
        update_windows();
    }));
    service.add_handler(record_handler<local::route_t>([this](const auto& route) {
        {
            const std::lock_guard guard(mutex_);
            route_ = route;
        }
        update_windows();
    }));
    service.add_handler(record_handler<local::login_question_t>(
        [this](const auto& question) { control_.post([this, question] { answer_login(question); }); }));
    service.add_handler(record_handler<local::keep_token_t>(
        [this](const auto& token) { control_.post([this, token] { login_.keep(*token); }); }));
    service.add_handler(record_handler<local::restart_t>([this](const auto& news) {
        if (news->step != peer::restart_step_t::restarts) // it doesn't
            control_.post([this] { login_.forget_restart_token(); });
    }));
    service.add_handler(
        record_handler<local::session_start_t>([this](const auto& start) { on_start(*start); }));
    service.add_handler(record_handler<local::notice_t>([this](const auto& told) { on_notice(*told); }));
    service.add_handler(record_handler<local::line_t>([this](const auto& line) { on_line(*line); }));

    link.peer.add_handler(
        record_handler<peer::permission_t>([this](const auto& record) { on_permission(*record); }));
    link.peer.add_handler(record_handler<peer::option_t>([this](const auto& record) {
        // Changes the enabled bit alone, so whether the host allows the feature stays as it was
        // last told.
        if (record->option == peer::option_t::dark_screen)
            change_permission(permission_id_t::privacy_feature,
                              [&](peer::feature_state_t& state) { state.set_enabled(record->is_on); });
    }));
    link.peer.add_handler(record_handler<peer::command_result_t>([this](const auto& record) {
        // The exchange stands last in the condition, so lacks_screen_ is set only when the notice
        // is really due. Repeated refusals then show it once, until stop_features() or can_capture
        // resets the flag.
        if (record->command == static_cast<uint8_t>(session_command_t::send_screen) &&
            record->status == peer::command_result_t::unsupported &&
            is_for(peer::session_channel_bit_t::tramix) && !std::exchange(lacks_screen_, true))
            show_notice(no_screen);
        if (record->command == static_cast<uint8_t>(session_command_t::fit_mode) &&
            record->status != peer::command_result_t::done)
            ui_.post([this] { screen_->on_refused_mode(); });
        // The features hear of each result, including those dealt with above.
        features_->on_command_result(*record);
    }));
    screen_->add_handlers(link.peer);
    features_->add_handlers(link.peer, service);
}

void session_t::answer_login(const ref_ptr<local::login_question_t>& question) {
    const auto current = current_link();
    // The host may let the user in on the strand while this runs on control_. Testing start_ms_
    // and posting the dialog under one lock ensures that no dialog is queued behind the states
    // that on_start() posts.
    const auto ask = [this](callable_t<void(session_window_t&)> call) {
        const std::lock_guard guard(mutex_);
        if (!start_ms_)
            tell_window(std::move(call));
    };
    if (!current || is_live()) // he has been let in meanwhile
        return;
    // A question for the code means that the login before it has been accepted, so login_ is told
    // that now and not first at the start of the session.
    if (question->kind == local::login_question_t::kind_t::code) {
        login_.accept();
        return ask([](session_window_t& window) { window.show_two_factor_dialog(); });
    }
    // If login_ has an answer of its own, the user isn't asked. What follows is for the case that
    // it has none: first the password dialog, then waiting for the user there, and at last giving
    // up.
    if (const auto answer = login_.answer(question)) {
        current->service.send(*answer);
        return set_state(connection_state_t::connecting);
    }
    back_until_ms_ = 0; // the token, if there was one, has been refused
    {
        const std::lock_guard guard(mutex_);
        // Written directly, because set_state() ignores connecting while the state is restarting.
        // Otherwise later steps of this login would still count as an attempt to come back.
        if (state_ == connection_state_t::restarting)
            state_ = connection_state_t::connecting; // like any other call
    }
    // Without salts there is no password to ask for, and an address typed with "/np" skips the
    // dialog as well. Such a call goes on to is_way_in(): with user_may_accept alone it waits for
    // the user there.
    if (!question->salts.is_empty() && !typed_address_t(call_.address).never_asks) {
        return ask([may_remember = question->may_remember, flags = question->flags](
                       session_window_t& window) { window.show_password_dialog(may_remember, flags); });
    }
    if (is_way_in(*question))
        return set_state(connection_state_t::waiting_for_user);
    // Either of the two bits means that somebody could accept if a window were there, which gives
    // a different reason from a host where nobody can.
    const result_t result = question->flags & (peer::login_question_t::user_could_accept |
                                               peer::login_question_t::user_could_accept_here)
                                ? tramix_no_logon_frontend
                                : tramix_logon_disabled;
    current->service.send(local::end_t(result));
    // Called directly and not by end_with(), as this already runs on control_.
    finish(current.get(), result);
}

// On the thread that also ends the session: an answer that comes after its end changes nothing.
void session_t::submit_password(const string_t& password, bool remember) {
    control_.post([this, password, remember] {
        const auto current = current_link();
        if (!current)
            return;
        set_state(connection_state_t::connecting);
        current->service.send(*login_.answer(password, remember));
    });
}

void session_t::submit_two_factor_code(const string_t& code) {
    control_.post([this, code] {
        const auto current = current_link();
        if (!current)
            return;
        set_state(connection_state_t::connecting);
        // The code goes to the service without login_, which has had its accept() when the
        // question for the code came.
        local::code_answer_t answer;
        answer.code = code;
        current->service.send(answer);
    });
}

void session_t::on_start(const local::session_start_t& start) {
    // Before anything begins by what he has chosen for that computer, as a VPN does, or its files.
    const ref_ptr<local::route_t> line = route();
    choices_.set_peer(player_ ? string_t("0") // one for all recordings
                              : local::storage_name(peer_identity(), line ? line->fingerprint : string_t()));
    if (auto* const clipboard = find<clipboard_t>())
        clipboard->keep(start.keeps_clipboard, start.keeps_copied_files);
    {
        // From the moment start_ms_ is set, is_live() is true and other threads read these fields,
        // so all of them change under one lock. The permissions begin anew, since those of an
        // earlier connection say nothing about this host.
        const std::lock_guard guard(mutex_);
        program_ = start.program;
        channel_mask_ = start.channel_mask;
        start_ms_ = monotonic_ms();
        permissions_ = permission_map_t<peer::feature_state_t>();
        permissions_[permission_id_t::restart].set_allowed(true); // unless the host says otherwise
        // An older one knows a single right for all that is copied, and speaks only of that.
        permissions_[permission_id_t::clipboard_files].set_allowed(true);
        permissions_[permission_id_t::clipboard_files].set_enabled(true);
    }
    // The deadline and login_ belong to control_. Clearing the deadline means that a later failure
    // doesn't count as part of a restart that has succeeded.
    control_.post([this] {
        back_until_ms_ = 0;
        login_.accept();
    });
    features_->set_stage(session_feature_t::stage_t::running);
    // Clears what the last connection was told, then passes on the fresh permissions. It has to
    // follow the change to the running stage, and precede begin(), which compares the settings.
    stop_features();
    update_features();
    set_state(connection_state_t::waiting_for_image);
    ui_.post([this] { begin(true); });
}

void session_t::on_recording(const recording_header_t& film) {
    local::session_start_t start; // of a host that can't begin its stream anew when a part is damaged
    start.channel_mask = channel_mask_;
    on_start(start);
    // No host speaks of audio in a recording, so it is allowed here. It has to come after
    // on_start(), which resets the permissions.
    change_permission(permission_id_t::audio, [](peer::feature_state_t& state) {
        state.set_allowed(true);
        state.set_enabled(true);
    });
    log_write_l6(log_, "shows a recording of %S (%u)", film.remote_name, film.remote_id);
}

void session_t::show_notice(const session_notice_t& notice) {
    tell_window([this, notice](session_window_t& window) {
        // cover_ records what hides the picture, so that on_line() doesn't put its own notice over
        // another one. A passing notice hides nothing.
        cover_ = notice.kind == session_notice_t::passes ? cover_t::nothing : cover_t::notice;
        window.show_notice(notice);
    });
}

void session_t::on_notice(const local::notice_t& notice) {
    switch (notice.kind) {
    case notice_kind_t::display_restarts: {
        ui_.post([this] { input_->release(); });
        const bool waits_for_user = notice.flags & peer::notice_t::waits_for_user;
        // With other systems, the user there may only be asked for more rights.
        const elevation_t* const elevation = find<elevation_t>();
        // Three outcomes: if a user is awaited and elevation is possible, the session waits for
        // consent and the features keep their state; if a user is awaited without it, it waits for
        // the next user; otherwise the display just restarts.
        const bool is_there = waits_for_user && elevation && elevation->can();
        if (!is_there) { // its monitors are light until the next process there says otherwise
            change_permission(permission_id_t::privacy_feature,
                              [](peer::feature_state_t& state) { state.set_enabled(false); });
            if (auto* const chat = find<chat_t>()) // only now: the change may have activated it
                chat->pause();
        }
        return show_notice(is_there         ? waits_for_consent
                           : waits_for_user ? waits_for_next_user
                                            : display_restarts);
    }
    case notice_kind_t::display_is_back:
        stop_features(); // until the new process there says what it allows: before, it would hear nothing
        tell_window([](session_window_t& window) { window.clear_pictures(); });
        // Sent after the features have stopped and the old pictures are on their way out, so that
        // what the new process sends meets a clean beginning. begin(false) then compares the
        // settings again without touching full screen.
        tell_service(local::notice_t(notice_kind_t::go_on));
        set_state(connection_state_t::waiting_for_image);
        return ui_.post([this] { begin(false); });
    case notice_kind_t::switch_sides: { // the host doesn't want to: the question goes
        const std::lock_guard guard(mutex_);
        // Posted under the lock like the states in set_state(), so this repeat of the current
        // state can't overtake a newer one.
        tell_window([this, state = state_](session_window_t& window) {
            if (cover_ == cover_t::nothing) // else something newer has taken its place
                window.show_connection_state(state, result_success);
        });
        return;
    }
    case notice_kind_t::switch_back:
        return switch_sides();
    case notice_kind_t::cannot_capture: {
        if (!is_for(peer::session_channel_bit_t::tramix)) // files, tunnels and the VPN go on without it
            return;
        session_notice_t shown = cannot_capture;
        elevation_t* const elevation = find<elevation_t>();
        if (elevation && elevation->can()) { // with more rights, it might
            shown.text = "kl.dlg.closed.desk_access_denied.message";
            shown.retry = {elevation, &elevation_t::ask};
        }
        return show_notice(shown);
    }
    case notice_kind_t::can_capture:
        lacks_screen_ = false;
        // Where there has been a picture, nobody tells of a first one any more.
        set_state(screen_->picture() ? connection_state_t::running : connection_state_t::waiting_for_image);
        return screen_->request_reset(); // or nothing would come before the screen changes
    default:
        return; // a feature's
    }
}

void session_t::on_line(const local::line_t& line) {
    // The features hear only of a change in room, not of each report.
    if (room_.exchange(line.room) != line.room)
        features_->on_line_changed();
    // Returns if the line had room before and still has. Repeated reports of a full line go on, so
    // the silence notice can still appear once another cover has gone.
    if (!std::exchange(is_line_full_, line.is_full) && !line.is_full)
        return;
    // The picture stands still, and nobody knows yet whether it goes on: a cable may only be loose.
    const std::lock_guard guard(mutex_);
    tell_window([this, is_full = line.is_full, state = state_](session_window_t& window) {
        if (is_full && is_live() && cover_ == cover_t::nothing) {
            input_->release();
            // cover_ stays at nothing in this case, so when the line has room again, the branch
            // below doesn't replace the user's dialog.
            if (window.is_covered()) // by a dialog that the user has opened, which stays
                return;
            cover_ = cover_t::silence;
            window.show_notice(line_is_silent);
        } else if (!is_full && cover_ == cover_t::silence) {
            cover_ = cover_t::nothing;
            window.show_connection_state(state, result_success);
        }
    });
}

// --- What the host's backend says

void session_t::on_permission(const peer::permission_t& record) {
    // A newer host may name features that have no entry here; they are logged and otherwise
    // ignored.
    const right_t* const right = find_right_by_code(record.feature);
    if (!right)
        return log_write_l7(log_, "a feature %u is not known here", record.feature);
    log_write_l6(log_, "%S: %S", right->trace, record.state.to_string());
    change_permission(right->permission, [&](peer::feature_state_t& state) { state = record.state; });
}

// Runs on the strand, where the features live. The change itself is made under mutex_, so it
// mustn't call anything of the session that takes that lock.
void session_t::change_permission(permission_id_t permission,
                                  const callable_t<void(peer::feature_state_t&)>& change) {
    {
        const std::lock_guard guard(mutex_);
        change(permissions_[permission]);
        told_[permission] = true;
    }
    update_features(); // before the next record, which may be for one of them
    check_settings();
}

void session_t::update_features() {
    // The features get a copy, so they may ask the session for its state while they update without
    // meeting a held lock.
    if (is_live())
        features_->update(locked(permissions_));
}

void session_t::stop_features() {
    {
        const std::lock_guard guard(mutex_);
        // Until the host speaks of a right again, apply_settings() treats it as impossible and
        // asks for nothing. The permissions themselves are kept.
        told_ = permission_map_t<bool>();
    }
    lacks_screen_ = false;
    screen_->renew();
    features_->stop();
}

void session_t::on_broken() {
    if (const auto current = current_link()) {
        current->service.send(local::end_t(tramix_protocol_error));
        end_with(current.get(), tramix_protocol_error);
    }
}

// --- What the viewer wants

void session_t::begin(bool is_new) {
    if (is_new) {
        has_begun_ = true;
        const auto insta_fullscreen = surroundings_.settings.read_bool("kl.image.insta_fullscreen");
        // The stored setting doesn't apply to recordings, but a call that demands full screen
        // does.
        const bool is_wanted = call_.is_full_screen || (!player_ && insta_fullscreen.value_or(false));
        if (is_wanted && is_for(peer::session_channel_bit_t::tramix)) // only its menu leads back
            window_.set_fullscreen(true);
    }
    // Forgets what was asked of the previous process, so the wishes are compared with what the
    // present one reports.
    there_.clear();
    screen_->begin();
    apply_settings();
}

void session_t::check_settings() {
    // Bundles calls. If three come before the job runs, only the first posts; the exchange yields
    // 3, so one more round is posted, which then finds 1 and ends the series. The counter is reset
    // before the settings are applied, so a change made meanwhile leads to a new job.
    if (checks_++ == 0)
        ui_.post([this] {
            if (checks_.exchange(0) > 1)
                check_settings();
            apply_settings();
        });
}

// Compares what the user wants with what the host has been asked for, whatever has changed.
void session_t::apply_settings() {
    if (!has_begun_ || !is_live())
        return window_.update_status();
    input_->apply_settings();
    screen_->apply_settings();
    const permission_map_t<bool> told = locked(told_);
    for (const right_t& right : all_rights()) {
        const auto state = permission_state(right.permission);
        const bool is_possible = told[right.permission] && state.is_allowed() && state.is_supported();
        const auto chosen = is_possible ? features_->choice(right.permission) : std::nullopt;
        if (!chosen || right.command == session_command_t::none)
            continue;
        // At first the host's own state is assumed. If it reports on and the user wants off, the
        // entry starts as true, becomes false, and one command goes out; the next run finds false
        // and sends nothing. A later change by the host doesn't alter the entry, so the wish isn't
        // forced on it again and again.
        const auto [known, is_new] = there_.try_emplace(right.command, state.is_enabled()); // at first
        if (std::exchange(known->second, *chosen) != *chosen)
            switch_right(right, *chosen);
    }
    window_.update_status();
}

void session_t::request_permission(permission_id_t permission, bool on) {
    const right_t& right = right_of(permission);
    if (right.command == session_command_t::none)
        return;
    log_write_l6(log_, "asks for %S: %s", right.trace, on ? "on" : "off");
    // Noted before the choice is stored: an apply_settings() that the choice sets off then finds
    // no difference and doesn't send the command twice.
    there_[right.command] = on;
    features_->choose(permission, on); // before the host can answer
    switch_right(right, on);
}

void session_t::switch_right(const right_t& right, bool on) {
    if (!player_)
        return command(command_for(right, peer_program()), on);
    // Goes over port_ because change_permission() belongs on the strand, while this is called from
    // the window's thread.
    port_.post([this, permission = right.permission, on] { // it has no host to agree
        change_permission(permission, [on](peer::feature_state_t& state) { state.set_enabled(on); });
    });
}

void session_t::switch_sides() {
    tell_service(local::notice_t(notice_kind_t::switch_sides));
}

void session_t::tell_service(const packet_t& record) {
    note_usage(record);
    // Needs a link but no started session, unlike send() below, which drops the record unless the
    // session is live.
    if (const auto current = current_link())
        current->service.send(record);
}

void session_t::send(const peer::record_t& record, uint8_t key) {
    note_usage(record);
    if (const auto current = is_live() ? current_link() : nullptr)
        current->peer.send(record, record.channel(), key);
}

void session_t::update_windows() {
    // Bundles calls as check_settings() does, with a counter of its own.
    if (updates_++ == 0)
        tell_window([this](session_window_t& window) {
            if (updates_.exchange(0) > 1)
                update_windows();
            window.update_status();
        });
}

// --- What is known

std::shared_ptr<session_t::link_t> session_t::current_link() const {
    // Returns a shared pointer of its own, so the link outlives a close_link() that runs while the
    // caller still uses it.
    return locked(link_);
}
local::person_t session_t::peer_identity() const {
    return locked(host_);
}
peer::version_record_t session_t::peer_program() const {
    return locked(program_);
}
ref_ptr<local::route_t> session_t::route() const {
    return locked(route_);
}
connection_state_t session_t::state() const {
    return locked(state_);
}
bool session_t::is_live() const { // where he has just left, the line still ends
    // Both tests are needed under one lock: end() sets closed at once, whereas start_ms_ is reset
    // later on control_.
    const std::lock_guard guard(mutex_);
    return start_ms_ != 0 && state_ != connection_state_t::closed;
}
uint64_t session_t::elapsed_ms() const {
    // Read once. If close_link() reset it between a test and the subtraction, the result would be
    // the whole monotonic clock.
    const uint64_t start = locked(start_ms_);
    return start ? monotonic_ms() - start : 0;
}
peer::feature_state_t session_t::permission_state(permission_id_t permission) const {
    return locked(permissions_)[permission];
}

string_t session_t::address() const {
    const local::person_t host = peer_identity();
    const string_t typed = typed_address_t(call_.address).text;
    // A verified host is shown by its own address. Otherwise the text as typed is used, so
    // "box\np" gives "box", and if nothing was typed, the host's address has to do.
    return host.is_verified || typed.is_empty() ? host.address : typed;
}

bool session_t::can_switch_sides() const { // without a screen, the other user would get files instead
    return is_live() && is_for(peer::session_channel_bit_t::tramix) &&
           peer_program().capabilities.has(capability_t::switch_sides);
}
bool session_t::is_for(peer::session_channel_bit_t channel) const {
    // Uses the mask from the start record, not the one that the call asked for.
    return peer::has_channel(locked(channel_mask_), channel);
}

} // namespace app
