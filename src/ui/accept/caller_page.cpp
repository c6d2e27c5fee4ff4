#include "ui/accept/caller_page.h"

#include "base/system/clocks.h"
#include "base/text/display_text.h"
#include "recordings/recording_control.h"
#include "security/profile_names.h"
#include "ui/main/end_reasons.h"
#include "ui/session/computer_name.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/spoken.h"
#include "ui/toolkit/tabs.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr int32_t column_width = 330;
constexpr int32_t picture_size = 100;
constexpr extent_t button_size = {1, 45};

} // namespace

caller_page_t::caller_page_t(accept_session_t& session, config_store_t& settings, owner_t owner)
    : owner_(std::move(owner)), permissions_([this](permission_id_t permission, bool on) {
          if (session_)
              session_->set_permission(permission, on);
      }),
      switch_sides_(tr("kl.menu.action.switch_sides"),
                    [this] {
                        if (session_)
                            session_->ask_switch_back();
                    },
                    {.drawing = {"swap_sides"}}),
      accept_(tr("kl.accept.btn.accept"), {this, &caller_page_t::accept}, filled(accept_green, button_size)),
      dismiss_(tr("kl.accept.btn.dismiss"), {this, &caller_page_t::dismiss}, filled(alert_red, button_size)),
      panels_(settings, [this](bool comes_to_top) {
          has_news_ = !is_seen_;
          owner_.told(comes_to_top);
      }) {
    content_.set_size({column_width, -1});
    profile_.ask_for(150);
    name_field(profile_, tr("kl.cfg.sec.perm.permission_profile"));
    about_.add(gap({-1, 8}),
               centered(picture_),
               name_,
               address_,
               request_,
               time_,
               filler(),
               profile_,
               permissions_,
               gap({-1, 8}));
    content_.add(grow(std::make_unique<yielding_area_t>(content_, about_)),
                 switch_sides_,
                 row({.spacing = 8, .same_sizes = true}, grow(accept_), grow(dismiss_)));
    add(grow(row({}, grow(shield_), upright_rule(), grow(panels_))),
        rule(),
        row({.spacing = 5, .border = 5, .panel = {.background = white}},
            state_drawing_,
            grow(state_text_),
            line_,
            cipher_));
    begin(session);
}

void caller_page_t::begin(accept_session_t& session) {
    session_ = &session;
    reason_.reset();
    status_ = accept_status_t();
    time_.set_text({}); // of the last session
    panels_.set_session(&session);
    update();
    shield_.raise(); // he comes unasked
}

void caller_page_t::update() {
    const state_t before = status_.state;
    if (session_)
        status_ = session_->status();
    if (before == state_t::asking && status_.state == state_t::running)
        wait_for_quiet(); // he has let himself in, and "Disconnect" stands where "Accept" was
    if (before == state_t::connecting)
        show_person();
    look_at_recording();
    show_state();
    show_profiles();
    permissions_.show(status_);
    panels_.refresh();
    if (before != status_.state && status_.state != state_t::closed) // end() knows why
        announce_state();
}

void caller_page_t::end(result_t reason) {
    show_time(); // it stays
    update();
    if (!reason_) {
        reason_ = reason;
        wait_for_quiet(); // "Close" stands where "Disconnect" was
    }
    session_ = nullptr;
    panels_.set_session(nullptr);
    status_.state = state_t::closed;
    update();
    announce_state();
}

void caller_page_t::announce_state() {
    if (status_.state == state_t::admitting) // which the user has just decided, or a password
        return;
    const string_t news =
        status_.state == state_t::asking ? " " + address_.text() : ": " + state_text_.text();
    announce(*this, name_.text() + news + " " + request_.text());
}

string_t caller_page_t::address() const {
    return readable_address(status_.viewer_address());
}

string_t caller_page_t::tab_title(uint32_t most_letters) const {
    const string_t& name = status_.viewer.name;
    return (has_news_ ? news_mark : "") +
           harmless_line(name.is_empty() || name == "-" ? address() : name, most_letters);
}

void caller_page_t::come_forward() {
    hold_focus();    // whoever writes to another caller doesn't go on in this one's chat
    shield_.raise(); // "Accept" stands where the button of another page has just been pressed
}

void caller_page_t::wait_for_quiet() {
    if (is_visible()) // else the keys belong to another page
        shield_.raise();
}

void caller_page_t::show_person() {
    const local::person_t& viewer = status_.viewer;
    picture_.set(decode_picture({viewer.picture.data(), viewer.picture.size()}),
                 {"person", picture_size, strong_blue});
    name_.set_text(viewer.name);
    address_.set_text("(" + address() + ")");
}

void caller_page_t::show_state() {
    struct look_t {
        const char* drawing;
        color_t color;
        const char* text;
        const char* verified;
        const char* button;
    };
    static constexpr look_t waiting = {"hourglass",
                                       warning_amber,
                                       "kl.status.sess.connecting",
                                       "kl.status.sess.connecting_verified",
                                       "kl.accept.btn.dismiss"};
    static constexpr look_t running = {"check",
                                       accept_green,
                                       "kl.status.sess.connected",
                                       "kl.status.sess.connected_verified",
                                       "kl.accept.btn.disconnect"};
    static constexpr look_t closed = {"cross",
                                      alert_red,
                                      "kl.status.sess.disconnected",
                                      "kl.status.sess.disconnected",
                                      "kl.accept.btn.close"};
    const state_t state = status_.state;
    const look_t& look = state == state_t::running ? running : state == state_t::closed ? closed : waiting;
    state_drawing_.set({look.drawing, 16, look.color});
    const local::person_t& viewer = status_.viewer;
    const bool has_alias = viewer.is_verified && status_.viewer_address().find("@") != string_t::not_found;
    state_text_.set_text(string_format(
        runtime_format(tr(viewer.is_verified ? look.verified : look.text)),
        has_alias ? string_format("%S (%S)", address(), format_thousands(viewer.id)) : address()));
    accept_.set_visible(state == state_t::asking);
    dismiss_.set_text(tr(look.button));
    switch_sides_.set_visible(state == state_t::running && status_.can_switch_back);
    const bool is_for_files =
        peer::has_channel(status_.channel_mask, peer::session_channel_bit_t::filebrowser) &&
        !peer::has_channel(status_.channel_mask, peer::session_channel_bit_t::tramix);
    profile_.set_visible(state != state_t::closed && !is_for_files); // those are about the screen
    permissions_.set_visible(state != state_t::closed);

    request_.set_text(state == state_t::closed    ? end_text()
                      : state != state_t::running ? wish()
                      : has_lost_recording_       ? tr("kl.main_bar.recording_failed")
                                                  : string_t());
    run_clock();

    const ref_ptr<local::route_t>& route = status_.route;
    const bool has_line = state == state_t::running && route && !route->cipher.is_empty();
    line_.set_visible(has_line);
    cipher_.set_visible(has_line);
    if (!has_line)
        return;
    line_.set({route->is_direct ? "line_direct" : "line_relayed", 16, accept_green});
    line_.set_tooltip(
        tr(route->is_direct ? "kl.status.tooltip.direct_conn" : "kl.status.tooltip.tunnel_conn"));
    cipher_.set({"padlock", 16, accept_green});
    cipher_.set_tooltip(
        string_format(runtime_format(tr("kl.status.tooltip.cipher")), route->cipher, route->fingerprint));
}

// Somebody wants all who come to be recorded, and there is no film of this one any more.
void caller_page_t::look_at_recording() {
    const auto* const recording = session_ ? session_->find<recording_control_t>() : nullptr;
    const bool has_failed = recording && recording->state() == local::recording_state_t::failed;
    if (std::exchange(has_lost_recording_, has_failed) || !has_failed)
        return;
    has_news_ = !is_seen_;
    owner_.told(false);
}

// A caller may want more than one thing. The screen is the most of it.
string_t caller_page_t::wish() const {
    const auto wants = [this](peer::session_channel_bit_t channel) {
        return peer::has_channel(status_.channel_mask, channel);
    };
    if (wants(peer::session_channel_bit_t::tramix))
        return tr("kl.accept.connecting");
    string_t text;
    if (wants(peer::session_channel_bit_t::vpn))
        text = tr("kl.accept.connecting.vpn");
    if (text.is_empty() || wants(peer::session_channel_bit_t::filebrowser))
        text.append_separated(tr("kl.accept.connecting.filetransfer"), "\n");
    return text;
}

string_t caller_page_t::end_text() const {
    if (!reason_ || *reason_ == result_success)
        return {};
    if (*reason_ == tramix_console_disconnected)
        return tr("kl.accept.other_user");
    if (*reason_ == tramix_auth_failed || *reason_ == tramix_two_factor_auth_failed ||
        *reason_ == tramix_retry_limit_reached)
        return tr("kl.accept.wrong_login");                  // the other texts are for the caller
    if (*reason_ == result_timeout && status_.start_ms == 0) // nobody has answered him
        return tr("kl.status.chat.session.request.canceled");
    const end_reason_t& end = find_end_reason(*reason_, own_trouble_t::none);
    const bool is_own_rule = // which the caller reads as that of a remote desk
        *reason_ == tramix_incoming_limit_reached || *reason_ == tramix_logon_disabled;
    if (!end.name || is_own_rule)
        return string_format(runtime_format(tr("kl.dlg.closed.msg")), reason_->to_string());
    return tr(string_format("kl.dlg.closed.%s.message", end.name));
}

void caller_page_t::set_seen(bool on) {
    is_seen_ = on;
    has_news_ = has_news_ && !on;
    panels_.set_seen(on);
    run_clock();
}

void caller_page_t::run_clock() {
    if (is_seen_ && status_.state == state_t::running)
        clock_.start(1000);
    else
        clock_.stop();
    show_time();
}

void caller_page_t::show_time() {
    if (status_.state != state_t::running)
        return;
    time_.set_text(format_duration(monotonic_ms() - status_.start_ms));
}

void caller_page_t::show_profiles() {
    const string_t current =
        status_.is_profile_changed ? string_t(profile_custom_permissions) : status_.profile.name;
    string_array_t names = status_.profile_names;
    if (!names.contains(current))
        names.insert(0, current);
    if (names != profiles_) {
        profiles_ = names;
        profile_.set_texts(profile_choices(names, translations()));
    }
    for (uint32_t index = 0; index < names.count(); ++index) {
        if (names.at(index) == current)
            profile_.choose(index);
    }
    profile_.set_enabled(status_.profile.can_switch());
}

void caller_page_t::choose_profile() {
    const auto chosen = profile_.chosen();
    if (session_ && chosen)
        session_->set_profile(profiles_.at(*chosen));
}

void caller_page_t::accept() {
    if (!session_)
        return;
    session_->accept();
    update();
    owner_.accepted();
}

void caller_page_t::dismiss() {
    if (!session_)
        return owner_.close(*this);
    reason_ = result_success; // he knows it
    session_->end(status_.state == state_t::asking ? tramix_rejected : tramix_user_close);
}

} // namespace app
