#include "session/session.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "base/system/clocks.h"
#include "base/system/platform.h"

namespace app {

using peer::capability_t;

namespace {

constexpr uint16_t usual_port = 7070; // at which computers listen

// The token with which the viewer comes back ends after that time.
constexpr uint64_t restart_patience_ms = 30 * 60 * 1000;
constexpr uint64_t attempt_pause_us = 10 * 1000 * 1000;

// Pictures that can be exact take too much memory for small computers.
constexpr uint64_t ram_for_lossless = 3ull << 30;

enum keyboard_mode_t : uint32_t { when_they_differ, never, always }; // the keys travel as characters

bool is_way_in(const local::login_question_t& question) { // for who doesn't know a password
    return question.flags & peer::login_question_t::user_may_accept;
}

bool lasts(session_notice_t notice) { // until the other computer tells how it goes on
    using enum session_notice_t;
    return notice == cannot_capture || notice == display_restarts || notice == waits_for_consent ||
           notice == no_screen;
}

} // namespace

typed_address_t::typed_address_t(char_view_t typed) {
    constexpr char_view_t wait_for_user = "/np";
    std::string plain;
    for (const char c : typed) {
        if (!std::isspace(static_cast<unsigned char>(c)))
            plain += c == '\\' ? '/' : c;
    }
    never_asks = plain.ends_with(wait_for_user);
    if (never_asks)
        plain.resize(plain.size() - wait_for_user.size());
    text = plain;
    if (endpoint_parse(char_view_t(plain).substr(0, plain.find('/')), endpoint) && endpoint.is_network() &&
        endpoint.ports().empty())
        endpoint.add_port(usual_port);
}

// One for each attempt to reach the other computer.
struct session_t::link_t {
    link_t(worker_pool_t& pool, link_end_t end) : service(pool, std::move(end)) {}

    ipc_channel_t service;
    session_channel_t peer{service};
};

// --- Its life

session_t::session_t(const surroundings_t& surroundings, session_window_t& window, call_t call)
    : session_t(surroundings, window, std::move(call), {}) {}

session_t::session_t(const surroundings_t& surroundings, session_window_t& window, link_end_t link)
    : session_t(surroundings, window, {}, std::move(link)) {}

session_t::session_t(const surroundings_t& surroundings, session_window_t& window, call_t call,
                     link_end_t link)
    : surroundings_(surroundings), window_(window), call_(std::move(call)), ui_(surroundings.ui),
      control_(surroundings.pool.executor()),
      opening_(std::make_shared<msg_port_t>(surroundings.pool.executor())),
      login_(surroundings.settings, call_.password),
      next_attempt_([this] { control_.post([this] { connect(); }); }),
      settings_(surroundings.settings, [this] { ui_.post([this] { apply_settings(); }); }),
      lock_always_(surroundings.settings, layer_id_t::system, "kl.security.sess.lock_remote_account",
                   [this] { ui_.post([this] { apply_settings(); }); }),
      input_([this](const peer::record_t& record) { send(record); },
             [this] { ui_.post([this] { input_.flush(); }); }),
      follower_(surroundings.settings, [this] { ui_.post([this] { follow_monitor(); }); }),
      follow_timer_([this] { ui_.post([this] { follow_monitor(); }); }) {
    if (call_.view_mode)
        settings_.view_mode.set_for_now(*call_.view_mode);
    ui_.open();
    control_.open();
    opening_->open();
    tell_window([](session_window_t& shown) {
        shown.show_connection_state(connection_state_t::connecting, result_success);
    });
    if (link.is_valid()) {
        const auto end = std::make_shared<link_end_t>(std::move(link));
        control_.post([this, end] { use_link(std::move(*end)); });
    } else {
        control_.post([this] { connect(); });
    }
    layout_.emplace(surroundings.x11, keyboard_layout_watch_t::keyboard_t::user, [this](uint32_t number) {
        {
            const std::lock_guard guard(mutex_);
            own_layout_ = number;
        }
        ui_.post([this] { apply_settings(); });
    });
}

session_t::~session_t() {
    ui_.close();
    layout_.reset();
    next_attempt_.stop();
    opening_->close();
    control_.close();
    surroundings_.pool.call_wait([this] {
        if (const auto current = current_link())
            current->service.send(local::end_t(tramix_user_close));
        close_link();
    });
}

void session_t::end() {
    ui_.close();
    input_.release();
    next_attempt_.stop();
    set_state(connection_state_t::closed, tramix_user_close);
    control_.post([this] {
        back_until_ms_ = 0;
        next_attempt_.stop();
        if (const auto current = current_link())
            current->service.send(local::end_t(tramix_user_close));
        close_link();
    });
}

void session_t::retry() {
    if (state() != connection_state_t::closed || call_.address.is_empty())
        return;
    set_state(connection_state_t::connecting);
    control_.post([this] { connect(); });
}

void session_t::connect() {
    close_link();
    login_.begin();
    const typed_address_t address(call_.address);
    if (!address.endpoint.is_set())
        return finish(nullptr, result_invalid_address);
    surroundings_.open_link([this, answers = opening_, number = link_number_](link_end_t end) {
        const auto opened = std::make_shared<link_end_t>(std::move(end));
        answers->post([this, opened, number] {
            if (number == link_number_) // nobody has ended the call meanwhile
                call(std::move(*opened));
        });
    });
}

void session_t::call(link_end_t end) {
    const auto opened = use_link(std::move(end));
    if (!opened)
        return;
    const local::person_t owner = surroundings_.owner();
    ipc::session_request_t request;
    request.address = typed_address_t(call_.address).endpoint;
    request.name = owner.name;
    request.picture = owner.picture;
    request.channel_mask = call_.channel_mask;
    opened->service.send(request);
}

std::shared_ptr<session_t::link_t> session_t::use_link(link_end_t end) {
    if (!end.is_valid()) {
        finish(nullptr, tramix_ipc_error);
        return nullptr;
    }
    const auto opened = std::make_shared<link_t>(surroundings_.pool, std::move(end));
    {
        const std::lock_guard guard(mutex_);
        link_ = opened;
    }
    add_handlers(*opened);
    add_peer_handlers(*opened);
    opened->service.start();
    return opened;
}

void session_t::close_link() {
    ++link_number_;
    std::shared_ptr<link_t> old;
    {
        const std::lock_guard guard(mutex_);
        old = std::exchange(link_, nullptr);
        start_ms_ = 0;
    }
    if (old)
        old->service.stop(); // when that returns, no handler runs
    receiver_.reset();
}

// `from` is the link that has ended, or none where there never was one. Of a link's end one often hears
// twice.
void session_t::finish(const link_t* from, result_t result) {
    if (current_link().get() != from)
        return;
    log_write_l6(log_, "ended: %S", result.to_string());
    close_link();
    if (result == tramix_auth_failed)
        login_.refuse();
    ui_.post([this] {
        has_begun_ = false;
        input_.set_allowed(false);
    });

    if (result == tramix_restarting)
        back_until_ms_ = monotonic_ms() + restart_patience_ms;
    const bool comes_back = monotonic_ms() < back_until_ms_ && login_.has_restart_token();
    {
        const std::lock_guard guard(mutex_);
        is_coming_back_ = comes_back;
    }
    if (comes_back) {
        next_attempt_.start_once(attempt_pause_us);
        return set_state(connection_state_t::restarting, tramix_restarting);
    }
    back_until_ms_ = 0;
    set_state(connection_state_t::closed, result);
}

void session_t::end_with(const link_t* from, result_t result) {
    control_.post([this, from, result] { finish(from, result); });
}

void session_t::set_state(connection_state_t state, result_t reason) {
    using enum connection_state_t;
    const std::lock_guard guard(mutex_); // the window hears of them in this order
    // Each attempt to come back looks like any other, but the user has a dialog already.
    if (is_coming_back_ && state == connecting)
        return;
    // The user over there may let him in before the login has got that far here.
    if (start_ms_ && (state == connecting || state == waiting_for_user))
        return;
    state_ = state;
    cover_ = cover_t::nothing;
    tell_window([state, reason](session_window_t& window) {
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
    ipc_channel_t& service = link.service;
    const link_t* const id = &link;
    service.set_handler([this, id] { end_with(id, tramix_ipc_error); });
    service.add_handler(
        record_handler<local::end_t>([this, id](const auto& end) { end_with(id, end->result); }));
    service.add_handler(record_handler<local::host_t>([this](const auto& known) {
        {
            const std::lock_guard guard(mutex_);
            host_ = known->host;
            program_ = known->program;
        }
        tell_window([](session_window_t& window) { window.update_status(); });
    }));
    service.add_handler(record_handler<local::route_t>([this](const auto& route) {
        {
            const std::lock_guard guard(mutex_);
            route_ = route;
        }
        tell_window([](session_window_t& window) { window.update_status(); });
    }));
    service.add_handler(record_handler<local::login_question_t>(
        [this](const auto& question) { control_.post([this, question] { answer_login(question); }); }));
    service.add_handler(record_handler<local::keep_token_t>(
        [this](const auto& token) { control_.post([this, token] { keep_token(*token); }); }));
    service.add_handler(
        record_handler<local::session_start_t>([this](const auto& start) { on_start(*start); }));
    service.add_handler(record_handler<local::event_t>([this](const auto& event) { on_event(*event); }));
    service.add_handler(
        record_handler<local::line_full_t>([this](const auto& line) { on_line(line->is_full); }));
}

void session_t::answer_login(const ref_ptr<local::login_question_t>& question) {
    const auto current = current_link();
    const auto ask = [this](callable_t<void(session_window_t&)> call) {
        const std::lock_guard guard(mutex_);
        if (!start_ms_)
            tell_window(std::move(call));
    };
    if (!current || is_live()) // he has been let in meanwhile
        return;
    if (question->kind == local::login_question_t::kind_t::code) {
        login_.accept();
        return ask([](session_window_t& window) { window.show_two_factor_dialog(); });
    }
    if (const auto answer = login_.answer(question)) {
        current->service.send(*answer);
        return set_state(connection_state_t::connecting);
    }
    back_until_ms_ = 0; // the token, if there was one, has been refused
    {
        const std::lock_guard guard(mutex_);
        is_coming_back_ = false;
    }
    if (!question->salts.is_empty() && !typed_address_t(call_.address).never_asks) {
        return ask([may_remember = question->may_remember, flags = question->flags](
                       session_window_t& window) { window.show_password_dialog(may_remember, flags); });
    }
    if (is_way_in(*question))
        return set_state(connection_state_t::waiting_for_user);
    const result_t result = question->flags & (peer::login_question_t::user_could_accept |
                                               peer::login_question_t::user_could_accept_here)
                                ? tramix_no_logon_frontend
                                : tramix_logon_disabled;
    current->service.send(local::end_t(result));
    finish(current.get(), result);
}

void session_t::submit_password(const string_t& password, bool remember) {
    set_state(connection_state_t::connecting);
    control_.post([this, password, remember] {
        if (const auto current = current_link())
            current->service.send(*login_.answer(password, remember));
    });
}

void session_t::submit_two_factor_code(const string_t& code) {
    set_state(connection_state_t::connecting);
    local::code_answer_t answer;
    answer.code = code;
    if (const auto current = current_link())
        current->service.send(answer);
}

void session_t::keep_token(const local::keep_token_t& token) {
    login_.keep(token);
    const auto current = current_link();
    if (token.kind == peer::login_kind_t::restart && restart_ && current)
        current->service.send(local::restart_t(*std::exchange(restart_, {})));
}

void session_t::renew_receiver() {
    screen_receiver_listener_t& listener = *this;
    receiver_ = std::make_unique<screen_receiver_t>(
        &surroundings_.pool, listener, peer_capabilities().has(capability_t::encoder_reset));
}

void session_t::on_start(const local::session_start_t& start) {
    {
        const std::lock_guard guard(mutex_);
        program_ = start.program;
        start_ms_ = monotonic_ms();
        is_coming_back_ = false;
        permissions_ = permission_map_t<peer::feature_state_t>();
        permissions_[permission_id_t::restart].set_allowed(true); // unless the host says otherwise
        pictures_.clear();
    }
    renew_receiver();
    control_.post([this] {
        back_until_ms_ = 0;
        login_.accept();
    });
    set_state(connection_state_t::waiting_for_image);
    ui_.post([this] { begin(true); });
}

void session_t::show_notice(session_notice_t notice) {
    const std::lock_guard guard(mutex_); // the window hears of them in this order, as of states
    cover_ = lasts(notice) ? cover_t::notice : cover_t::nothing;
    tell_window([notice](session_window_t& window) { window.show_session_event(notice); });
}

void session_t::on_event(const local::event_t& record) {
    using event_t = local::session_event_t;
    switch (record.event) {
    case event_t::display_restarts:
        ui_.post([this] { input_.release(); });
        return show_notice(session_notice_t::display_restarts);
    case event_t::display_is_back:
        renew_receiver();
        {
            const std::lock_guard guard(mutex_);
            pictures_.clear();
            new_pictures_.clear();
        }
        tell_window([](session_window_t& window) { window.clear_pictures(); });
        if (const auto current = current_link())
            current->service.send(local::command_t(local::command_t::kind_t::display_is_clear));
        set_state(connection_state_t::waiting_for_image);
        return ui_.post([this] { begin(false); });
    case event_t::switch_back:
        return switch_sides();
    case event_t::cannot_capture:
        return show_notice(session_notice_t::cannot_capture);
    case event_t::can_capture:
        set_state(connection_state_t::waiting_for_image);
        return request_reset(); // or nothing would come before the screen changes
    case event_t::computer_restarts:
        return; // the session's end follows
    case event_t::waits_for_consent:
        ui_.post([this] { input_.release(); });
        return show_notice(session_notice_t::waits_for_consent);
    case event_t::elevation_failed:
        return show_notice(session_notice_t::elevation_failed);
    case event_t::elevation_denied:
        return show_notice(session_notice_t::elevation_denied);
    case event_t::wrong_credentials:
        return show_notice(session_notice_t::wrong_credentials);
    case event_t::choose_terminal:
        return tell_window([](session_window_t& window) { window.show_terminal_dialog(); });
    case event_t::restart_failed:
    case event_t::restart_not_allowed:
        control_.post([this] {
            restart_.reset();
            login_.forget_restart_token();
            if (const auto current = current_link())
                current->service.send(local::restart_t(peer::restart_step_t::forget_token));
        });
        return show_notice(record.event == event_t::restart_failed ? session_notice_t::restart_failed
                                                                   : session_notice_t::restart_not_allowed);
    }
}

// The picture stands still, and nobody knows yet whether it goes on: a cable may only be loose.
void session_t::on_line(bool is_silent) {
    const std::lock_guard guard(mutex_);
    if (is_silent && start_ms_ && cover_ == cover_t::nothing) {
        cover_ = cover_t::silence;
        tell_window([this](session_window_t& window) {
            input_.release();
            window.show_session_event(session_notice_t::display_restarts);
        });
    } else if (!is_silent && cover_ == cover_t::silence) {
        cover_ = cover_t::nothing;
        tell_window([state = state_](session_window_t& window) {
            window.show_connection_state(state, result_success);
        });
    }
}

// --- What the host's backend says

void session_t::add_peer_handlers(link_t& link) {
    session_channel_t& peer = link.peer;
    const auto to_receiver = [&]<class Record>(std::in_place_type_t<Record>) {
        peer.add_handler(record_handler<Record>([this](const ref_ptr<Record>& record) {
            if (receiver_)
                receiver_->handle(record);
        }));
    };
    to_receiver(std::in_place_type<peer::monitors_t>);
    to_receiver(std::in_place_type<peer::format_t>);
    to_receiver(std::in_place_type<peer::batch_t>);
    to_receiver(std::in_place_type<peer::cursor_t>);
    to_receiver(std::in_place_type<peer::stream_control_t>);

    peer.add_handler(
        record_handler<peer::permission_t>([this](const auto& record) { on_permission(*record); }));
    peer.add_handler(record_handler<peer::monitor_t>([this](const auto& record) {
        {
            const std::lock_guard guard(mutex_);
            active_monitor_ = record->index;
        }
        ui_.post([this, monitor = record->index] {
            follower_.set_active(monitor, monotonic_ms());
            follow_monitor();
            window_.update_status();
        });
    }));
    peer.add_handler(record_handler<peer::pointer_place_t>([this](const auto& record) {
        tell_window([place = point_t{record->x, record->y}](session_window_t& window) {
            window.set_pointer_place(place);
        });
    }));
    peer.add_handler(record_handler<peer::keyboard_layout_t>([this](const auto& record) {
        {
            const std::lock_guard guard(mutex_);
            remote_layout_ = record->is_known ? record->layout : 0;
        }
        ui_.post([this] { apply_settings(); });
    }));
    peer.add_handler(record_handler<peer::command_result_t>([this](const auto& record) {
        const auto is_result_of = [&](session_command_t command) {
            return record->command == static_cast<uint8_t>(command);
        };
        if (is_result_of(session_command_t::privacy) && record->status != peer::command_result_t::done) {
            ui_.post([this] { settings_.privacy.set(false); }); // or he would hear of it in each session
            show_notice(session_notice_t::privacy_failed);
        } else if (is_result_of(session_command_t::send_screen) &&
                   record->status == peer::command_result_t::unsupported) {
            show_notice(session_notice_t::no_screen);
        }
    }));
    peer.add_handler(record_handler<peer::input_trouble_t>(
        [this](const auto& record) { log_write_l5(log_, "the host's input has trouble %u", record->code); }));
    peer.add_handler(record_handler<peer::option_t>([this](const auto& record) {
        if (record->option != peer::option_t::dark_screen)
            return;
        {
            const std::lock_guard guard(mutex_);
            permissions_[permission_id_t::privacy_feature].set_enabled(record->is_on);
        }
        tell_window([](session_window_t& window) { window.update_status(); });
    }));
}

void session_t::on_permission(const peer::permission_t& record) {
    const feature_t* const feature = find_feature_by_code(record.feature);
    if (!feature)
        return log_write_l7(log_, "a feature %u is not known here", record.feature);
    log_write_l6(
        log_, "%S: %S", string_t(permission_trace_name(feature->permission)), record.state.to_string());
    {
        const std::lock_guard guard(mutex_);
        permissions_[feature->permission] = record.state;
    }
    ui_.post([this] { apply_settings(); });
}

void session_t::on_monitors(const peer::monitors_t& monitors) {
    tell_window([list = monitors.monitors](session_window_t& window) { window.show_monitors(list); });
}

void session_t::on_monitor(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) {
    const std::lock_guard guard(mutex_);
    pictures_[monitor] = picture;
    if (!picture)
        note_new_picture(monitor);
}

void session_t::on_picture(uint8_t monitor) {
    bool is_first = false;
    {
        const std::lock_guard guard(mutex_);
        is_first = state_ == connection_state_t::waiting_for_image;
        note_new_picture(monitor);
    }
    if (is_first)
        set_state(connection_state_t::running);
}

// With the lock. A window that is slow is told once of what has changed meanwhile.
void session_t::note_new_picture(uint8_t monitor) {
    if (new_pictures_.empty())
        ui_.post([this] { show_new_pictures(); });
    std::erase(new_pictures_, monitor);
    new_pictures_.push_back(monitor);
}

void session_t::show_new_pictures() {
    std::vector<std::pair<uint8_t, ref_ptr<remote_picture_t>>> shown;
    {
        const std::lock_guard guard(mutex_);
        for (const uint8_t monitor : std::exchange(new_pictures_, {}))
            shown.emplace_back(monitor, pictures_[monitor]);
    }
    for (const auto& [monitor, picture] : shown) {
        if (picture)
            follower_.set_seen(monitor);
        window_.show_picture(monitor, picture);
    }
}

void session_t::on_paused(bool is_paused) {
    log_write_l6(log_, "the host %s pictures", is_paused ? "pauses its" : "sends");
}

void session_t::on_pointer(const ref_ptr<cursor_shape_t>& shape) {
    tell_window([shape](session_window_t& window) { window.set_pointer_shape(shape); });
}

void session_t::request_reset() {
    send(session_command_t::reset_picture, 0);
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
        settings_.set_peer(peer_identity().id);
        input_.set_dump(surroundings_.settings.read_bool("kl.debug.dump_sent_keys").value_or(false));
        const auto insta_fullscreen = surroundings_.settings.read_bool("kl.image.insta_fullscreen");
        if (call_.is_full_screen || insta_fullscreen.value_or(false))
            window_.set_fullscreen(true);
    }
    follower_.set_active(-1, monotonic_ms());          // until the host tells it
    there_ = {{session_command_t::move_size_help, 0}}; // what is off at first
    quality_.reset();
    send(session_command_t::send_screen, 1);
    request_refresh();
    apply_settings();
}

// Compares what the user wants with what the host has been asked for, whatever has changed.
void session_t::apply_settings() {
    if (!has_begun_ || !is_live())
        return window_.update_status();
    const auto input = permission_state(permission_id_t::input);
    const bool is_by_place = settings_.keyboard_mode.get() == never;
    input_.set_peer(peer_capabilities(),
                    use_unicode_keys() ? characters_t::all
                    : is_by_place      ? characters_t::none
                                       : characters_t::accents);
    input_.set_allowed(input.is_allowed() && input.is_enabled());

    settings_.show_remote_cursor.follow_common();
    settings_.move_size_help.follow_common();
    set_there(session_command_t::show_pointer, static_cast<int32_t>(settings_.show_remote_cursor.get()));
    set_there(session_command_t::move_size_help, settings_.move_size_help.get());
    apply_quality();
    follow_monitor();

    const auto set_feature = [this](permission_id_t permission, bool on) {
        const auto state = permission_state(permission);
        const session_command_t command = feature_of(permission).command;
        if (!state.is_allowed() || !state.is_supported())
            return;
        there_.try_emplace(command, state.is_enabled()); // what it was like at first
        set_there(command, on);
    };
    set_feature(permission_id_t::lock_desk, lock_always_.get() != 0 || settings_.lock_desk.get());
    set_feature(permission_id_t::privacy_feature, settings_.privacy.get());
    window_.update_status();
}

void session_t::apply_quality() {
    struct level_t {
        int32_t level, vp8_quality;
    };
    constexpr level_t levels[] = {{9, 45}, {7, 20}, {4, 0}};
    const uint32_t preset = settings_.quality_preset.get();
    const bool is_adaptive = adaptive_available() && settings_.quality_adaptive.get();
    const bool is_lossless = can_lossless() && settings_.quality_lossless.get();
    const std::array<uint32_t, 4> wanted = {preset, is_adaptive, is_lossless, can_lossless()};
    if (quality_ == wanted)
        return;
    const bool is_first = !std::exchange(quality_, wanted);

    const auto send_level = [this](const level_t& level) {
        send(session_command_t::level_at_once, level.level);
        send(session_command_t::vp8_quality, level.vp8_quality);
    };
    if (!is_adaptive)
        send(session_command_t::adaptive_quality, 0);
    else if (is_first)
        send_level(levels[1]); // from there it finds its way
    if (can_lossless())
        send(session_command_t::lossless, is_lossless);
    if (preset >= std::size(levels))
        return;
    if (is_adaptive)
        send(session_command_t::adaptive_quality, static_cast<int32_t>(preset + 1));
    else
        send_level(levels[preset]);
}

void session_t::follow_monitor() {
    const uint64_t now = monotonic_ms();
    const auto due = settings_.follow_remote_focus.get() == 1 ? follower_.due_ms() : std::nullopt;
    if (!due)
        follow_timer_.stop();
    else if (*due > now)
        follow_timer_.start_once((*due - now) * 1000);
    else
        window_.follow_monitor(follower_.follow(now));
}

void session_t::send_pointer(const view_pointer_event_t& event) {
    follower_.note_pointer(monotonic_ms());
    input_.handle_pointer(event);
}

void session_t::set_there(session_command_t command, int32_t argument) {
    const auto [known, is_new] = there_.try_emplace(command, argument);
    if (is_new || std::exchange(known->second, argument) != argument)
        send(command, argument);
}

void session_t::request_permission(permission_id_t permission, bool on) {
    const session_command_t command = feature_of(permission).command;
    if (command == no_command)
        return;
    log_write_l6(log_, "asks for %S: %s", string_t(permission_trace_name(permission)), on ? "on" : "off");
    if (permission == permission_id_t::lock_desk)
        settings_.lock_desk.set(on);
    if (permission == permission_id_t::privacy_feature)
        settings_.privacy.set(on);
    there_[command] = on;
    send(command, on);
}

void session_t::switch_sides() {
    if (const auto current = current_link())
        current->service.send(local::command_t(local::command_t::kind_t::switch_sides));
}

void session_t::restart_remote(bool force) {
    control_.post([this, force] {
        restart_ = force ? peer::restart_step_t::force_restart : peer::restart_step_t::restart;
        if (const auto current = current_link())
            current->service.send(local::restart_t(peer::restart_step_t::give_token));
    });
}

void session_t::request_refresh() {
    send(session_command_t::tell_anew, 0);
}

void session_t::select_monitor(uint8_t index) {
    follower_.note_choice();
    peer::monitor_choice_t choice;
    choice.index = index;
    send(choice);
}

void session_t::set_dimensions(extent_t view) {
    constexpr int most = 0x7fff;
    send(session_command_t::fit_mode,
         std::clamp(view.width, 0, most) << 16 | std::clamp(view.height, 0, most));
}

void session_t::reset_resolution() {
    send(session_command_t::reset_mode, 0);
}

void session_t::tell_service(const packet_t& record) const {
    if (const auto current = current_link())
        current->service.send(record);
}

void session_t::send(const peer::record_t& record) const {
    if (const auto current = is_live() ? current_link() : nullptr)
        current->peer.send(record, record.channel());
}

void session_t::send(session_command_t command, int32_t argument) const {
    peer::command_t record;
    record.command = static_cast<uint8_t>(command);
    record.argument = argument;
    send(record);
}

// --- What is known

std::shared_ptr<session_t::link_t> session_t::current_link() const {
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
int32_t session_t::active_monitor() const {
    return locked(active_monitor_);
}
bool session_t::is_live() const {
    return locked(start_ms_) != 0;
}
uint64_t session_t::elapsed_ms() const {
    const uint64_t start = locked(start_ms_);
    return start ? monotonic_ms() - start : 0;
}
session_channel_t::counters_t session_t::traffic() const {
    const auto current = current_link();
    return current ? current->peer.counters() : session_channel_t::counters_t();
}
peer::feature_state_t session_t::permission_state(permission_id_t permission) const {
    return locked(permissions_)[permission];
}

string_t session_t::display_name() const {
    const local::person_t host = peer_identity();
    const string_t typed = typed_address_t(call_.address).text;
    return host.is_verified || typed.is_empty() ? host.address : typed;
}

bool session_t::can_switch_sides() const {
    return is_live() && peer_capabilities().has(capability_t::switch_sides);
}
bool session_t::can_restart() const {
    const auto can = peer_capabilities();
    return is_live() && can.has(capability_t::remote_restart) && can.has(capability_t::volatile_token) &&
           !can.has(capability_t::portable) && permission_state(permission_id_t::restart).is_allowed();
}
bool session_t::can_lossless() const {
    const uint64_t ram = system_total_ram();
    return is_live() && peer_capabilities().has(capability_t::lossless_codec) &&
           (ram == 0 || ram >= ram_for_lossless);
}
bool session_t::can_request_dimensions() const {
    return is_live() && peer_capabilities().has(capability_t::request_vp_dimensions);
}
bool session_t::can_reset_resolution() const {
    return is_live() && peer_capabilities().has(capability_t::reset_vp_resolution);
}
bool session_t::adaptive_available() const {
    return surroundings_.settings.read_bool("kl.features.quality_adaptive").value_or(false) &&
           peer_capabilities().has(capability_t::quality_adaptive);
}

bool session_t::use_unicode_keys() const {
    const auto can = peer_capabilities();
    const uint32_t mode = settings_.keyboard_mode.get();
    if (!can.has(capability_t::keyboard2) || !can.has(capability_t::keyboard_unicode) || mode == never)
        return false;
    const std::lock_guard guard(mutex_);
    const bool are_known = own_layout_ && remote_layout_;
    return mode == always || (are_known && (own_layout_ != remote_layout_ || own_layout_ == 0u));
}

} // namespace app
