#include "session/host/accept_session.h"

#include <algorithm>

#include "base/errors/call_logged.h"
#include "base/system/clocks.h"
#include "feature/local_identity.h"

namespace app {

namespace {

// The user can go back to the one that somebody came with, also where it is no choice for others.
void offer(const permission_profile_t& profile, string_array_t& names) {
    if (!profile.name.is_empty() && !names.contains(profile.name))
        names.insert(0, profile.name);
}

} // namespace

accept_session_t::accept_session_t(const surroundings_t& surroundings, link_end_t link)
    : surroundings_(surroundings), process_{.settings = surroundings.settings,
                                            .pool = surroundings.pool,
                                            .ui = surroundings.ui,
                                            .x11 = surroundings.desktop.x11,
                                            .desktop = &surroundings.desktop},
      is_adaptive_(surroundings.settings.is_on("kl.features.quality_adaptive")),
      profiles_(surroundings.settings), choices_(surroundings.settings, [] {}),
      strand_(surroundings.pool.workers()), ui_(surroundings.ui), control_(surroundings.pool.executor()),
      port_(strand_), link_(surroundings.pool, std::move(link), strand_), peer_(link_),
      screen_(surroundings.desktop, surroundings.pool, peer_,
              {.dumps_keys = surroundings.settings.is_on("kl.debug.dump_rcvd_keys"),
               .on_activity = [this] { note_activity(); },
               .on_monitor =
                   [this] {
                       port_.post({&features_, &feature_set_t::on_monitor_changed});
                   }}),
      features_(*this, surroundings.features),
      disconnect_mode_(surroundings.settings, layer_id_t::none, "kl.security.auto_disconnect.mode",
                       [this] {
                           port_.post({this, &accept_session_t::check_activity});
                       }),
      disconnect_timeout_(surroundings.settings, layer_id_t::none, "kl.security.auto_disconnect.timeout",
                          [this] {
                              port_.post({this, &accept_session_t::check_activity});
                          }),
      idle_timer_([this] {
          port_.post({this, &accept_session_t::check_activity});
      }) {
    profiles_.detach();
    ui_.open();
    control_.open();
    port_.open();

    link_.add_handler(record_handler<local::visitor_t>(this, &accept_session_t::on_visitor));
    link_.add_handler(record_handler<local::admission_t>(this, &accept_session_t::on_admission));
    link_.add_handler(record_handler<local::permissions_t>(this, &accept_session_t::on_restored));
    link_.add_handler(record_handler<local::route_t>(this, &accept_session_t::on_route));
    link_.add_handler(record_handler<local::end_t>([this](const auto& end) { close(end->result); }));
    link_.add_handler(record_handler<local::line_t>(this, &accept_session_t::on_line));
    link_.add_handler(record_handler<local::line_rate_t>(
        [this](const auto& line) { screen_.set_line_rate(line->kilobytes_per_second); }));
    peer_.add_handler(record_handler<peer::command_t>(this, &accept_session_t::on_command));
    peer_.add_handler(record_handler<peer::monitor_choice_t>(
        [this](const auto& choice) { screen_.choose_monitor(choice->index); }));
    peer_.add_handler(record_handler<peer::stream_control_t>([this](const auto& control) {
        if (control->stream == 0 && (control->flags & peer::stream_control_t::shown))
            screen_.set_shown(control->number);
    }));
    features_.add_handlers(peer_, link_);
    screen_.add_guests(features_.find_all<pointer_guest_t>());
    link_.set_handler([this] { close(tramix_ipc_error); });
    surroundings_.pool.call([this] { link_.start(); });
}

accept_session_t::~accept_session_t() {
    end(tramix_quit);
    ui_.close();
    surroundings_.pool.call_wait([this] { link_.stop(); });
    strand_.send([this] { finish(); });
    port_.close();
    surroundings_.pool.flush(); // what the control thread has still to do
    control_.close();
}

accept_status_t accept_session_t::status() const {
    const std::lock_guard guard(mutex_);
    return status_;
}

// Who it is, and what he may do

void accept_session_t::on_visitor(const ref_ptr<local::visitor_t>& visitor) {
    {
        const std::lock_guard guard(mutex_);
        if (status_.state != state_t::connecting)
            return;
        status_.state = visitor->is_asked ? state_t::asking : state_t::admitting;
        status_.viewer = visitor->viewer;
        status_.program = visitor->program;
        status_.address = visitor->address;
        status_.channel_mask = visitor->channel_mask;
        status_.is_scam = visitor->is_scam;
        service_rights_ = visitor->service_rights;
        status_.profile_names = profiles_.list_names(profile_filter_t::shown);
        const uint32_t id = visitor->viewer.id;
        if (visitor->viewer.is_verified && profiles_.has_previous_session(id)) {
            previous_ = profiles_.previous_session_profile(id);
            status_.profile_names.insert(0, profile_previous_session);
        }
        status_.profile = first_profile();
        offer(status_.profile, status_.profile_names);
        // The question names it. But what the user here can't tick himself, he doesn't grant by his answer.
        if (!status_.is_scam && status_.profile.is_changeable(permission_id_t::vpn) &&
            peer::has_channel(status_.channel_mask, peer::session_channel_bit_t::vpn) &&
            !peer::has_channel(status_.channel_mask, peer::session_channel_bit_t::tramix))
            status_.profile.values[permission_id_t::vpn] = permission_value_t::on;
        update_permissions();
    }
    log_write_l6(log_, "%S, %S", visitor->viewer.address, visitor->address.to_string());
    features_.set_stage(session_feature_t::stage_t::asking);
    settle_soon();
    control_.post([this] {
        local::person_t owner = local_identity(surroundings_.settings);
        {
            const std::lock_guard guard(mutex_);
            owner_ = std::move(owner);
        }
        settle_soon();
    });
}

permission_profile_t accept_session_t::first_profile() const {
    if (status_.is_scam)
        return find_profile(profile_scam_protection);
    if (previous_)
        return *previous_;
    try {
        return find_profile(profile_choice_default(surroundings_.settings).name);
    } catch (const exception_t& error) { // no profile is enabled
        log_write_l4(log_, "nothing is allowed: %S", error.message());
        return permission_profile_t();
    }
}

permission_profile_t accept_session_t::find_profile(const string_t& name) const {
    if (name == profile_previous_session)
        return previous_.value_or(permission_profile_t());
    return profiles_.get(name);
}

void accept_session_t::on_admission(const ref_ptr<local::admission_t>& admission) {
    using kind_t = profile_choice_t::kind_t;
    const profile_choice_t& choice = admission->profile;
    const bool is_known = choice.kind == kind_t::plain || choice.kind == kind_t::whole ||
                          (choice.kind == kind_t::named && !choice.name.is_empty());
    if (!is_known) {
        log_write_l4(log_, "the service names no profile");
        return end(tramix_logon_disabled);
    }
    {
        const std::lock_guard guard(mutex_);
        if (runs() || status_.state == state_t::closed)
            return;
        status_.state = state_t::running;
        status_.start_ms = monotonic_ms();
        status_.channel_mask = admission->channel_mask;
        status_.can_switch_back = admission->way == connection_trace_kind::user_switch;
        is_granted_by_user_ = choice.kind == kind_t::plain;
        if (!is_restored_ && choice.kind == kind_t::named) {
            status_.profile = find_profile(choice.name);
            offer(status_.profile, status_.profile_names);
        } else if (!is_restored_ && choice.kind == kind_t::whole) {
            status_.profile = choice.profile;
        }
        update_permissions();
    }
    last_activity_ms_ = monotonic_ms();
    settle_soon();
}

// Another backend has died, and this one goes on in its place.
void accept_session_t::on_restored(const ref_ptr<local::permissions_t>& permissions) {
    if (permissions->reason != local::permissions_t::reason_t::restored)
        return;
    {
        const std::lock_guard guard(mutex_);
        is_restored_ = true;
        status_.profile = permissions->profile;
        for (const permission_id_t permission : all_permissions) {
            const peer::feature_state_t state = permissions->states[permission];
            if (state.is_enabled() || state.is_disabled())
                wishes_[permission] = state.is_enabled();
        }
        update_permissions();
    }
    settle_soon();
}

void accept_session_t::on_route(const ref_ptr<local::route_t>& route) {
    {
        const std::lock_guard guard(mutex_);
        status_.route = route;
        const string_t own = surroundings_.settings.read_text("kl.vorlix.fpr");
        is_own_screen_ = !own.is_empty() && own == route->fingerprint;
        update_permissions();
    }
    choices_.set_peer(local::storage_name(peer_identity(), route->fingerprint));
    screen_.set_route(route->is_direct, route->is_near);
    settle_soon();
}

void accept_session_t::on_line(const ref_ptr<local::line_t>& line) {
    screen_.set_line_full(line->is_full);
    if (room_.exchange(line->room) != line->room)
        features_.on_line_changed();
}

peer::feature_state_t accept_session_t::permission_state(permission_id_t permission) const {
    const std::lock_guard guard(mutex_);
    return status_.permissions[permission];
}

bool accept_session_t::is_for(peer::session_channel_bit_t channel) const {
    const std::lock_guard guard(mutex_);
    return peer::has_channel(status_.channel_mask, channel);
}

bool accept_session_t::can_do(const right_t& right) const {
    return right.permission == permission_id_t::input || features_.supports(right.permission) ||
           (service_rights_ >> static_cast<uint32_t>(right.permission) & 1);
}

// Whoever calls for files alone, and is shown as that, gets neither keyboard nor sound, whatever his mask
// says.
bool accept_session_t::is_for(const right_t& right) const {
    constexpr auto screen = peer::session_channel_bit_t::tramix;
    return (right.works_without_screen || peer::has_channel(status_.channel_mask, screen)) &&
           (right.channel == screen || peer::has_channel(status_.channel_mask, right.channel));
}

void accept_session_t::update_permissions() {
    const permission_profile_t& profile = status_.profile;
    for (const right_t& right : all_rights()) {
        const permission_id_t permission = right.permission;
        peer::feature_state_t state;
        state.set_allowed(profile.has(permission));
        state.set_supported(can_do(right) && is_for(right) &&
                            !(is_own_screen_ && right.shuts_user_out)); // how could he undo it?
        if (!state.is_allowed() && right.shuts_user_out)
            wishes_[permission].reset();
        if (wishes_[permission] || right.beginning == right_t::is_on)
            state.set_enabled(wishes_[permission].value_or(true));
        status_.permissions[permission] = state;
    }
    const permission_profile_t usual = find_profile(profile.name);
    status_.is_profile_changed = std::ranges::any_of(all_permissions, [&](permission_id_t permission) {
        return profile.has(permission) != usual.has(permission);
    });
}

// The user here

void accept_session_t::accept() {
    local::permissions_t answer;
    answer.reason = local::permissions_t::reason_t::accepted;
    {
        const std::lock_guard guard(mutex_);
        if (status_.state != state_t::asking)
            return;
        status_.state = state_t::admitting;
        answer.profile = status_.profile;
        answer.states = status_.permissions;
    }
    link_.send(answer);
    settle_soon();
}

void accept_session_t::end(result_t reason) {
    if (close(reason))
        link_.send(local::end_t(reason));
}

void accept_session_t::set_permission(permission_id_t permission, bool on) {
    {
        const std::lock_guard guard(mutex_);
        if (!status_.can_change(permission))
            return;
        status_.profile.values[permission] = on ? permission_value_t::on : permission_value_t::off;
        update_permissions();
    }
    log_write_l6(log_, "%S: %s", permission_trace_name(permission), on ? "allowed" : "forbidden");
    settle_soon();
}

void accept_session_t::set_profile(const string_t& name) {
    {
        const std::lock_guard guard(mutex_);
        if (!status_.profile.can_switch() || !status_.profile_names.contains(name))
            return;
        status_.profile = find_profile(name);
        update_permissions();
    }
    log_write_l6(log_, "profile \"%S\"", name);
    settle_soon();
}

void accept_session_t::ask_switch_back() {
    if (status().can_switch_back)
        link_.send(local::notice_t(peer::notice_kind_t::switch_back));
}

// The viewer

void accept_session_t::on_command(const ref_ptr<peer::command_t>& record) {
    {
        const std::lock_guard guard(mutex_);
        if (!runs())
            return;
    }
    using enum session_command_t;
    const session_command_t command{record->command};
    for (const right_t& right : all_rights()) {
        if (right.command != none && right.command == (command == clipboard_text ? clipboard : command))
            return switch_right(right, *record);
    }

    const auto answered = features_.on_command(*record);
    if (answered && *answered != peer::command_result_t::done)
        answer(*record, *answered);
    switch (command) {
    case send_screen: {
        const std::lock_guard guard(mutex_);
        wants_screen_ = record->argument != 0;
        break;
    }
    case fit_mode:
    case reset_mode:
        return change_mode(*record);
    case adaptive_quality:
        if (!is_adaptive_)
            return;
        [[fallthrough]];
    default:
        if (answered || !is_for(peer::session_channel_bit_t::tramix) ||
            screen_.on_command(command, record->argument))
            return;
        if (command == sysinfo)
            return answer(*record, peer::command_result_t::unsupported);
        return log_write_l5(log_, "ignores the command %u, %i", record->command, record->argument);
    }
    settle_wish();
}

void accept_session_t::switch_right(const right_t& right, const peer::command_t& command) {
    const permission_id_t permission = right.permission;
    uint8_t status = peer::command_result_t::done;
    {
        const std::lock_guard guard(mutex_);
        const peer::feature_state_t state = status_.permissions[permission];
        if (!state.is_supported())
            status = peer::command_result_t::unsupported;
        else if (!state.is_allowed() && right.beginning == right_t::is_asked_for)
            status = peer::command_result_t::forbidden;
        else
            wishes_[permission] = command.argument != 0;
        update_permissions();
    }
    if (status != peer::command_result_t::done)
        log_write_l5(log_,
                     "%S is %s",
                     right.trace,
                     status == peer::command_result_t::forbidden ? "forbidden" : "not supported");
    if (status != peer::command_result_t::done && permission == permission_id_t::privacy_feature)
        answer(command, status);
    settle_wish();
}

void accept_session_t::change_mode(const peer::command_t& command) {
    const auto size = static_cast<uint32_t>(command.argument);
    const peer::feature_state_t input = status().permissions[permission_id_t::input];
    if (!input.is_allowed() || !input.is_supported())
        return answer(command, peer::command_result_t::forbidden);
    const bool is_reset = session_command_t{command.command} == session_command_t::reset_mode;
    const bool has_changed =
        is_reset ? screen_.restore_mode()
                 : screen_.fit_mode({static_cast<int>(size >> 16), static_cast<int>(size & 0xffff)});
    if (has_changed)
        has_fitted_ = !is_reset;
    if (is_reset || !has_changed) // of a new mode the viewer sees the picture
        answer(command, has_changed ? peer::command_result_t::done : peer::command_result_t::failed);
}

void accept_session_t::answer(const peer::command_t& command, uint8_t status) {
    peer::command_result_t result;
    result.command = command.command;
    result.argument = command.argument;
    result.status = status;
    peer_.send(result, result.channel());
}

void accept_session_t::fail(permission_id_t permission) {
    {
        const std::lock_guard guard(mutex_);
        wishes_[permission] = false;
        update_permissions();
    }
    const right_t& right = right_of(permission);
    log_write_l4(log_, "%S has failed", right.trace);
    peer::command_t command;
    command.command = static_cast<uint8_t>(right.command);
    command.argument = 1;
    answer(command, peer::command_result_t::failed);
    settle_soon();
}

void accept_session_t::check_settings() {
    port_.post([this] {
        {
            const std::lock_guard guard(mutex_);
            update_permissions();
        }
        settle_soon();
    });
}

// What follows from it

void accept_session_t::settle_soon() {
    if (!is_settling_.exchange(true))
        port_.post({this, &accept_session_t::settle});
}

// What a viewer switches on and off starts programs here, and opens devices: that takes longer than to ask
// for it. So he has some wishes at once, then one a second (a leaky bucket), and what he wished last always
// counts.
void accept_session_t::settle_wish() {
    constexpr uint64_t pause_ms = 1000, most_at_once = 30;
    const uint64_t now = monotonic_ms();
    if (wishes_until_ms_ >= now + most_at_once * pause_ms)
        return late_wish_.start_once(pause_ms * 1000);
    wishes_until_ms_ = std::max(wishes_until_ms_, now) + pause_ms;
    settle_soon();
}

void accept_session_t::settle() {
    is_settling_ = false;
    accept_status_t now;
    bool sends_screen = false;
    bool is_remembered = false;
    bool can_begin = false;
    {
        const std::lock_guard guard(mutex_);
        can_begin = owner_.has_value();
        now = status_;
        sends_screen =
            wants_screen_ && peer::has_channel(now.channel_mask, peer::session_channel_bit_t::tramix);
        is_remembered = is_granted_by_user_ && now.viewer.is_verified;
    }
    if (now.state == state_t::closed) {
        finish();
        return ui_.post({this, &accept_session_t::leave_window}); // behind the last words of its features
    }
    if (now.state == state_t::running && can_begin) {
        begin();
        count(sends_screen);
        screen_.set_sending(sends_screen && may_see_);
        allow_input(now.permissions[permission_id_t::input].is_active());
        if (!now.permissions[permission_id_t::input].is_allowed() && std::exchange(has_fitted_, false)) {
            screen_.restore_mode(); // he couldn't do it himself any more
            peer::command_t fit;
            fit.command = static_cast<uint8_t>(session_command_t::fit_mode);
            answer(fit, peer::command_result_t::forbidden); // else his menu would go on saying that it fits
        }
        features_.update(now.permissions);
        if (is_remembered && (!told_ || told_->profile != now.profile))
            profiles_.remember_session(now.viewer.id, now.profile);
        tell_permissions(now);
        // A viewer's window that has seen another user here heeds no news of the keyboard before that.
        if (peer::has_channel(now.channel_mask, peer::session_channel_bit_t::tramix))
            screen_.start();
    }
    tell_window();
}

void accept_session_t::begin() {
    if (std::exchange(has_begun_, true))
        return;
    peer::capability_flags_t missing;
    local::backend_ready_t ready;
    {
        const std::lock_guard guard(mutex_);
        ready.name = owner_->name;
        ready.picture = owner_->picture;
        for (const right_t& right : all_rights()) {
            if (!can_do(right))
                missing = peer::capability_flags_t(missing.word() | right.capabilities.word());
        }
    }
    ready.program = peer::announced_version_record(surroundings_.settings, missing);
    link_.send(ready); // before all that is for the viewer
    if (!surroundings_.desktop.has_pictures())
        link_.send(local::notice_t(peer::notice_kind_t::cannot_capture));
    features_.set_stage(session_feature_t::stage_t::running);
    check_activity();
}

void accept_session_t::finish() {
    if (std::exchange(has_finished_, true))
        return;
    const result_t why = reason();
    log_write_l6(log_, "ends: %S", why.to_string());
    screen_.set_sending(false);
    allow_input(false);
    screen_.stop_input();
    features_.set_stage(session_feature_t::stage_t::ended, why);
    features_.stop();
    if (std::exchange(has_fitted_, false))
        screen_.restore_mode(); // the others and the user go on, perhaps for long
    count(false);
}

void accept_session_t::allow_input(bool on) {
    if (std::exchange(has_input_, on) != on)
        screen_.allow_input(on);
}

// On the control thread: it starts a program, for which no key waits.
void accept_session_t::count(bool on) {
    if (std::exchange(is_counted_, on) == on)
        return;
    may_see_ = false;
    control_.post([this, on, &desktop = surroundings_.desktop] {
        if (!on)
            return desktop.remove_viewer(this);
        desktop.add_viewer({this, [this] {
                                port_.post([this] {
                                    may_see_ = is_counted_;
                                    settle_soon();
                                });
                            }});
    });
}

void accept_session_t::tell_permissions(const accept_status_t& now) {
    // The service first: the viewer may use a right as soon as he hears of it.
    if (!told_ || told_->permissions != now.permissions || told_->profile != now.profile) {
        local::permissions_t record;
        record.profile = now.profile;
        record.states = now.permissions;
        link_.send(record);
    }
    for (const permission_id_t permission : all_permissions) {
        if (told_ && told_->permissions[permission] == now.permissions[permission])
            continue;
        peer::permission_t record;
        record.feature = right_of(permission).code;
        record.state = now.permissions[permission];
        peer_.send(record, record.channel());
    }
    told_ = now;
}

// Ends the session of a viewer who does nothing, where the user wants it so.
void accept_session_t::check_activity() {
    const accept_status_t now = status();
    if (now.state != state_t::running || !disconnect_mode_.get() || disconnect_timeout_.get() == 0 ||
        !peer::has_channel(now.channel_mask, peer::session_channel_bit_t::tramix))
        return idle_timer_.stop();
    const uint64_t limit_ms = uint64_t{disconnect_timeout_.get()} * 1000;
    const uint64_t idle_ms = monotonic_ms() - last_activity_ms_;
    if (idle_ms < limit_ms)
        return idle_timer_.start_once((limit_ms - idle_ms) * 1000);
    log_write_l6(log_, "the viewer has done nothing for %u minutes", static_cast<uint32_t>(idle_ms / 60000));
    end(tramix_auto_disconnect);
}

result_t accept_session_t::reason() const {
    const std::lock_guard guard(mutex_);
    return reason_;
}

bool accept_session_t::close(result_t reason) {
    {
        const std::lock_guard guard(mutex_);
        if (status_.state == state_t::closed)
            return false;
        status_.state = state_t::closed;
        reason_ = reason;
    }
    settle_soon();
    return true;
}

void accept_session_t::show(accept_window_t& window) {
    window.add_session(*this);
    if (status().state != state_t::asking)
        return;
    local::permissions_t asked; // the service waits for that: a backend may hang
    asked.reason = local::permissions_t::reason_t::asked;
    link_.send(asked);
}

void accept_session_t::tell_window() {
    if (is_telling_window_.exchange(true))
        return;
    ui_.post([this] {
        is_telling_window_ = false;
        const state_t state = status().state;
        accept_window_t* const window = surroundings_.window;
        if (!window || state == state_t::connecting || state == state_t::closed)
            return;
        if (!std::exchange(is_shown_, true))
            show(*window);
        else
            window->update_session(*this);
    });
}

void accept_session_t::leave_window() {
    if (std::exchange(is_shown_, false))
        surroundings_.window->remove_session(*this, reason());
    surroundings_.on_end(*this); // this may be gone now
}

} // namespace app
