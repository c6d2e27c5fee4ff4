#include "ui/session/session_page.h"

#include <algorithm>
#include <cmath>

#include "config/program_texts.h"
#include "ui/session/computer_name.h"
#include "ui/session/screenshot.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/shortcuts.h"
#include "ui/toolkit/spoken.h"
#include "ui/toolkit/tabs.h"

namespace app {

namespace {

// The bar of a full screen comes at the top edge, and goes when the pointer is so far below it.
constexpr int32_t edge = 2;
constexpr int32_t below_header = 20;

constexpr uint32_t away_ms = 2000; // who comes back sooner has only looked at something

constexpr uint32_t second_click_ms = 500; // after the first, at the latest

constexpr int wheel_step = 300; // some systems scroll by the value, and 1 would move nothing there

// How much of a large picture lies to the left of the view, when the pointer is at `at` of `size` pixels:
// slow at the edges, which are reached for certain.
float pan_fraction(int32_t at, int32_t size) {
    const auto curve = [](float place) { return 1 / (1 + std::exp(-7 * (2 * place - 1))); };
    const float place = size > 1 ? static_cast<float>(at) / static_cast<float>(size - 1) : 0;
    const float first = curve(0);
    return std::clamp((curve(place) - first) / (1 - 2 * first), 0.0f, 1.0f);
}

} // namespace

session_page_t::session_page_t(application_t& application, session_frame_t& frame, session_t::call_t call)
    : connection_page_t(application, frame, std::move(call)),
      port_(std::make_shared<msg_port_t>(application.surroundings().ui)) {
    build();
}

session_page_t::session_page_t(application_t& application, session_frame_t& frame, link_end_t link)
    : connection_page_t(application, frame, std::move(link)),
      port_(std::make_shared<msg_port_t>(application.surroundings().ui)) {
    build();
}

session_page_t::~session_page_t() {
    port_->close();
    show_way_out(false);
}

void session_page_t::build() {
    area_.on_motion({this, &session_page_t::on_motion});
    area_.on_button({this, &session_page_t::on_button});
    area_.on_wheel({this, &session_page_t::on_wheel});
    area_.on_key({this, &session_page_t::on_key});
    area_.on_leave([this] {
        is_pointer_below_ = is_pointer_above_ = false;
        grab_.release();
    });
    area_.on_focus({this, &session_page_t::on_focus});
    area_.on_mapped({this, &session_page_t::lay_header});
    screen_.add(grow(area_));
    content().add(grow(screen_));

    const auto add_pieces = [this](box_t& to, std::span<const session_parts_t::piece_t> parts) {
        pieces_t pieces;
        for (const session_parts_t::piece_t part : parts) {
            if (auto made = part(*this)) {
                to.add(*made);
                pieces.push_back(std::move(made));
            }
        }
        return pieces;
    };
    status_pieces_ = add_pieces(status_, parts_of(*this).status);
    information_ = std::make_unique<session_information_t>(session(), status_);
    frame().status().add(*information_);
    strip_pieces_ = add_pieces(screen_, parts_of(*this).strips);

    for (const session_parts_t::panel_t part : parts_of(*this).panels) {
        if (auto made = part(*this))
            add_panel(std::move(made));
    }
    below_pieces_ = add_pieces(below_, parts_of(*this).below);
    content().add(below_);
    monitors_.set_visible(false); // until there are several
    views_.add(monitors_, panel_tabs_);
    tools_.add(views_);
    tool_pieces_ = add_pieces(tools_, parts_of(*this).tools);
    frame().tools().add(std::make_unique<shortcut_area_t>(
        tools_, std::vector<shortcut_t>{{"Escape", {this, &session_page_t::go_back}}}));
    port_->open();
    update_status();
}

void session_page_t::add_panel(std::unique_ptr<session_panel_t> panel) {
    session_panel_t& shown = *panel;
    auto tab = std::make_unique<icon_button_t>(icon_button_style_t{.drawing = shown.drawing,
                                                                   .badge = {"circle_filled", 10, alert_red},
                                                                   .stays_on = true},
                                               [this, &shown] { select_panel(shown); });
    tab->set_tooltip(shown.title);
    panel_tabs_.add(*tab);
    shown.set_visible(false);
    content().add(grow(shown));
    panels_.push_back({std::move(panel), std::move(tab)});
}

// --- What the session tells

void session_page_t::show_connection_state(connection_state_t state, result_t reason) {
    end_reason_ = reason;
    if (state == connection_state_t::closed) {
        if (frame().is_full_screen())
            set_fullscreen(false);
        show_header(true);
        update_status();
        return connection_page_t::show_connection_state(state, reason); // which may delete this
    }
    connection_page_t::show_connection_state(state, reason);
    if (state == connection_state_t::running && !shown_panel_) {
        gets_keyboard_back_ = dialogs().has_dialog(); // a notice, which he still reads
        take_keyboard();
    } else {
        show_header(true); // the way out
    }
    update_status();
}

void session_page_t::show_notice(const session_notice_t& notice) {
    connection_page_t::show_notice(notice);
    show_header(true);
}

void session_page_t::take_keyboard() {
    if (!dialogs().has_dialog() && may_take_keyboard(area_))
        area_.grab_focus();
}

void session_page_t::on_shown() {
    has_unseen_ = false;
    show_name();
    if (may_take_keyboard(*this)) // whoever has called writes no address any more
        hold_focus();
    gets_keyboard_back_ = dialogs().has_dialog();
    if (gets_keyboard_back_)
        grab_focus();
    else if (shown_panel_)
        select_panel(*shown_panel_);
    else if (session().is_live())
        take_keyboard();
    if (std::exchange(waits_for_full_screen_, false) && session().is_live())
        set_fullscreen(true);
}

std::vector<const char*> session_page_t::unfinished() const {
    std::vector<const char*> questions;
    for (const panel_tab_t& tab : panels_)
        questions.push_back(tab.panel->unfinished());
    for (const auto& piece : tool_pieces_)
        questions.push_back(piece->unfinished());
    std::erase(questions, nullptr);
    return questions;
}

void session_page_t::on_dialog_closed() {
    if (std::exchange(gets_keyboard_back_, false))
        go_back();
}

void session_page_t::add_farewell(column_t& dialog) {
    for (const session_parts_t::farewell_t part : parts_of(*this).farewell) {
        if (auto made = part(*this))
            dialog.add(std::move(made));
    }
}

void session_page_t::show_monitors(const array_t<peer::monitor_info_t>& monitors) {
    monitors_.clear();
    tabs_.clear();
    uint8_t primary = 0;
    for (uint8_t index = 0; index < monitors.count(); ++index) {
        if (monitors.at(index).is_primary)
            primary = index;
        tabs_.push_back(std::make_unique<monitor_tab_t>(index, [this, index] { select_monitor(index); }));
        monitors_.add(*tabs_.back());
    }
    if (wanted_ >= tabs_.size())
        wanted_ = primary;
    is_choice_open_ = false; // each may have another number now: the next picture tells that of the one seen
    update_status();
}

void session_page_t::show_picture(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) {
    view_.show_picture(monitor, picture);
    if (!picture) {
        pictures_.erase(monitor);
        return;
    }
    pictures_[monitor] = picture;
    // The other computer sends one monitor at a time. Once it has heard of the user's choice, and that isn't
    // the one that was chosen, there is a reason.
    if (monitor == wanted_)
        is_choice_open_ = false;
    else if (!is_choice_open_)
        mark_monitor(monitor);
    if (monitor != seen_ && (!is_choice_open_ || !pictures_.contains(seen_)))
        see_monitor(monitor);
}

void session_page_t::clear_pictures() {
    pictures_.clear();
    view_.clear();
}

void session_page_t::set_pointer_shape(const ref_ptr<cursor_shape_t>& shape) {
    view_.set_pointer_shape(shape);
    if (session().is_recording()) // his own is another one
        area_.set_pointer(nullptr);
}

void session_page_t::set_pointer_place(std::optional<point_t> in_picture, bool is_idle) {
    constexpr uint64_t own_ms = 2000; // what comes back is his own move, and the view has followed that
    view_.set_pointer_place(in_picture, is_idle);
    const auto picture = pictures_.find(seen_);
    if (!in_picture || picture == pictures_.end() || monotonic_ms() - last_motion_ms_ < own_ms ||
        !session().settings().follow_remote_cursor.get())
        return;
    const extent_t size = picture->second->size();
    view_.set_pan(
        std::clamp(static_cast<float>(in_picture->x) / static_cast<float>(size.width), 0.0f, 1.0f),
        std::clamp(static_cast<float>(in_picture->y) / static_cast<float>(size.height), 0.0f, 1.0f));
}

void session_page_t::update_status() {
    session_t& shown = session();
    show_name();
    const bool is_live = shown.is_live(); // before and after, most tools could do nothing
    views_.set_visible(is_live);
    for (const auto& piece : status_pieces_)
        piece->refresh();
    information_->refresh();
    for (const auto& piece : tool_pieces_) {
        const bool is_useful = is_live || piece->stays();
        piece->set_visible(is_useful);
        if (is_useful) // else it might show itself
            piece->refresh();
    }
    for (const auto& strip : strip_pieces_)
        strip->refresh();
    for (const panel_tab_t& each : panels_)
        each.panel->refresh();
    update_tabs();

    update_grab();
    view_.set_mode(view_mode_from_setting(session().settings().view_mode.get()));
    view_.set_pointer_mode(
        remote_pointer_mode_t(std::min(session().settings().show_remote_cursor.get(), 2u)));
    const int32_t active = shown.screen().active_monitor();
    for (size_t index = 0; index < tabs_.size(); ++index)
        tabs_[index]->set_active(static_cast<int32_t>(index) == active);
    mark_tabs();
}

void session_page_t::update_tabs() {
    bool has_panels = false;
    for (const auto& [panel, tab] : panels_) {
        const bool has_tab = panel->has_tab();
        tab->set_visible(has_tab);
        has_panels |= has_tab;
    }
    panel_tabs_.set_visible(has_panels);
    monitors_.set_visible(!session().is_recording() &&
                          (tabs_.size() > 1 || has_panels)); // else there is nothing to choose
}

void session_page_t::show_name() {
    const computer_name_t name = computer_name(session());
    name_field(area_, name.title);
    frame().show_computer(name.address, calling_panel_ || has_unseen_ ? news_mark + name.title : name.title);
}

void session_page_t::set_fullscreen(bool on) {
    waits_for_full_screen_ = on && !is_mapped();
    if (waits_for_full_screen_)
        return;
    frame().set_full_screen(on);
    lay_header();
    show_header(true); // until the pointer leaves it, so that the way back has been seen
    go_back();         // it may have been in the header
}

// --- What the user does

void session_page_t::on_motion(point_t to) {
    last_motion_ms_ = monotonic_ms();
    last_place_ = to;
    move_header(to);
    pan(to);
    send_pointer(to);
}

void session_page_t::move_header(point_t pointer) {
    is_pointer_below_ = pointer.y >= frame().header().height() + below_header;
    is_pointer_above_ = !is_pointer_below_;
    if (!frame().is_full_screen() || is_pressed_) // not over what he draws or drags there
        return;
    if (!is_header_shown_ && (pointer.y <= edge || (is_header_due_ && is_pointer_below_)))
        show_header(true);
    else
        hide_header();
}

// Unasked, it doesn't come between his pointer and what he is about to click over there, but a moment later.
void session_page_t::bring_header() {
    is_header_due_ = frame().is_full_screen() && is_pointer_above_;
    if (!is_header_due_)
        show_header(true);
}

// A panel or a dialog in place of the picture stands below it.
void session_page_t::lay_header() {
    frame().header().set_covering(frame().is_full_screen() && area_.is_mapped());
}

void session_page_t::hide_header() {
    if (frame().is_full_screen() && is_header_shown_ && is_pointer_below_ && !is_menu_open_ &&
        !is_header_held_)
        show_header(false);
}

void session_page_t::hold_header(bool on) {
    is_header_held_ = on;
    if (on && !is_mapped()) { // nobody sees it
        has_unseen_ = true;
        show_name();
    }
    if (!on)
        hide_header();
    else if (!is_header_shown_)
        bring_header();
}

void session_page_t::show_header(bool on) {
    is_header_shown_ = on;
    is_header_due_ = false;
    frame().header().set_visible(on);
}

void session_page_t::pan(point_t to) {
    const extent_t size = area_.size();
    if (view_.mode() == view_mode_t::original)
        view_.set_pan(pan_fraction(to.x, size.width), pan_fraction(to.y, size.height));
}

// Once the view has rested below a finger: else that could never reach the rest of a large picture.
void session_page_t::catch_up() {
    catch_up_.stop();
    pan(last_place_);
}

// Whether his pointer reaches what he sees. Once the other computer has heard that he wants another monitor,
// it takes each place for one on that.
bool session_page_t::can_point() const {
    return view_.is_seen() && (!is_choice_open_ || wanted_ == seen_);
}

void session_page_t::send_pointer(point_t in_view, uint32_t buttons, int16_t wheel, uint32_t modifiers) {
    const auto place = view_.to_picture(in_view);
    if (!place || !can_point())
        return;
    session().screen().note_pointer();
    session().input().send_pointer(
        {.place = *place, .buttons = buttons, .wheel = wheel, .modifiers = modifiers});
}

bool session_page_t::on_button(const area_button_t& button) {
    constexpr uint32_t presses[] = {
        0, peer::pointer_t::left_down, peer::pointer_t::middle_down, peer::pointer_t::right_down};
    if (button.button >= std::size(presses))
        return false;
    const uint32_t press = presses[button.button];
    last_use_ms_ = monotonic_ms();
    const bool has_rested = view_.is_resting() && !button.is_down;
    is_pressed_ = button.is_down;
    view_.set_pressed(button.is_down);
    catch_up_.stop();
    if (has_rested)
        catch_up_.start(second_click_ms);
    send_pointer(button.at, button.is_down ? press : press << 1, 0, button.modifiers);
    if (!button.is_down)
        move_header(button.at);
    // The place may be on another picture by now, or on none. And some window managers leave the focus
    // elsewhere for a click with Control, which then goes up where this page doesn't hear of it.
    if (!button.is_down && (!can_point() || !has_focus_))
        session().input().release();
    return true;
}

bool session_page_t::on_wheel(const area_wheel_t& wheel) {
    if (wheel.steps.y == 0)
        return false;
    // Without the focus, nobody would tell when they go up.
    const uint32_t modifiers = has_focus_ ? wheel.modifiers : 0;
    send_pointer(wheel.at, 0, static_cast<int16_t>(-wheel.steps.y * wheel_step), modifiers);
    return true;
}

bool session_page_t::on_key(const area_key_t& key) {
    if (session().is_recording()) // nobody is there: all keys are for this window
        return false;
    if (key.is_down && !view_.is_seen()) // it isn't meant for what nobody sees
        return true;
    last_use_ms_ = monotonic_ms();
    grab_.on_key(key.keycode, key.is_down, sends_hotkeys());
    session().input().send_key({.keycode = static_cast<uint8_t>(key.keycode),
                                .keysym = key.keyval,
                                .state = key.modifiers,
                                .is_down = key.is_down,
                                .time = key.time});
    return true;
}

void session_page_t::on_host_key() {
    if (!has_hostkey_.get() || !is_mapped() || !session().is_live()) // he may be writing his password
        return;
    is_header_asked_ = true;
    show_header(true);
    frame().window().drop_focus(); // or it would go on from there
    tools_.focus_first();
}

// Who only watches, as a recording, needs them to leave the window.
bool session_page_t::sends_hotkeys() {
    const auto control = session().permission_state(permission_id_t::input);
    return session().settings().suppress_keys.get() && session().is_live() && control.is_allowed() &&
           control.is_enabled();
}

void session_page_t::update_grab() {
    grab_.take_first_keys(has_focus_ && !is_menu_open_ && sends_hotkeys());
}

void session_page_t::on_window_focus(bool has_it) {
    has_window_focus_ = has_it;
    show_pointer();
    end_call();
}

void session_page_t::show_pointer() {
    view_.set_active(session().is_recording() || (has_window_focus_ && !is_menu_open_));
}

// In the window's title, as in viewers of virtual machines.
void session_page_t::show_way_out(bool on) {
    on = on && has_hostkey_.get() && !session().is_recording();
    const string_t title = window_title(application().surroundings().settings);
    frame().window().set_title(on ? title + " - " + tr("kl.session.way_out") : title);
    if (on)
        announce(area_, tr("kl.session.way_out"));
}

void session_page_t::go_back() {
    if (dialogs().has_dialog())
        grab_focus();
    else
        shown_panel_ ? select_panel(*shown_panel_) : take_keyboard();
}

void session_page_t::on_focus(bool has_it) {
    has_focus_ = has_it;
    gets_keyboard_back_ = !has_it && dialogs().has_dialog();
    update_grab();
    show_way_out(has_it);
    if (has_it) {
        if (std::exchange(is_header_asked_, false) && frame().is_full_screen() && !is_header_held_)
            show_header(false);
        return away_.stop();
    }
    grab_.release();
    session().input().release(); // whatever goes up now, this page doesn't hear of it
    is_pressed_ = false;
    view_.set_pressed(false);
    away_.start(away_ms);
}

// From now on he only watches what happens over there.
void session_page_t::on_away() {
    away_.stop();
    session().screen().request_refresh();
}

void session_page_t::on_menu(bool is_open) {
    is_menu_open_ = is_open;
    show_pointer();
    update_grab();
    if (is_open)
        grab_.release();
    else
        go_back(); // whoever has chosen goes on over there
}

void session_page_t::select_monitor(uint8_t index) {
    follow_monitor(index);
    turn_to(nullptr);
    take_keyboard();
}

// By itself: who is in a panel stays there, and goes on writing.
void session_page_t::follow_monitor(uint8_t index) {
    is_choice_open_ = true;
    mark_monitor(index);
    session().screen().select_monitor(index);
    if (pictures_.contains(index))
        see_monitor(index);
}

void session_page_t::select_panel(session_panel_t& panel) {
    // Behind another page or a dialog, it leaves the keys there. Once the user sees it, this comes once more.
    const bool is_covered = dialogs().has_dialog();
    const bool is_seen = !is_covered && is_mapped();
    gets_keyboard_back_ = is_covered;
    turn_to(&panel);
    if (is_seen) {
        panel.on_shown();
        if (may_take_keyboard(panel))
            panel.grab_focus();
    }
    end_call();
}

void session_page_t::call_user(const session_panel_t& panel) {
    if (!frame().window().has_focus())
        frame().window().ask_for_attention();
    calling_panel_ = &panel;
    for (const panel_tab_t& each : panels_)
        if (each.panel.get() == &panel)
            each.tab->show_badge(true);
    show_name();
    bring_header();
    end_call();
}

void session_page_t::end_call() {
    if (!calling_panel_ || !calling_panel_->is_mapped())
        return;
    calling_panel_ = nullptr;
    for (const panel_tab_t& each : panels_)
        each.tab->show_badge(false);
    show_name();
}

void session_page_t::turn_to(session_panel_t* panel) {
    shown_panel_ = panel;
    mark_tabs();
    screen_.set_visible(!panel);
    for (const panel_tab_t& each : panels_) {
        each.panel->set_visible(each.panel.get() == panel);
        each.tab->set_on(each.panel.get() == panel);
    }
}

// A panel in place of the screen has its own keys and clicks.
uint64_t session_page_t::idle_ms() {
    return std::min<uint64_t>(frame().window().idle_ms(), monotonic_ms() - last_use_ms_);
}

void session_page_t::adapt_resolution(bool on) {
    if (!on)
        return session().screen().reset_resolution();
    adapted_monitor_ = seen_;
    session().screen().set_dimensions(whole_view());
}

// The window may stand on another screen by now, or show another monitor: then it can be adapted anew.
bool session_page_t::is_adapted() {
    return adapted_monitor_ == seen_ && session().screen().adapted_to() == whole_view();
}

extent_t session_page_t::whole_view() {
    if (!frame().is_full_screen())
        return area_.size();
    return frame().window().place().extent(); // the header stands over a full screen only for a moment
}

void session_page_t::mark_monitor(uint8_t index) {
    wanted_ = index;
    mark_tabs();
}

// None while a panel stands in place of the screen: then its own is.
void session_page_t::mark_tabs() {
    for (size_t tab = 0; tab < tabs_.size(); ++tab)
        tabs_[tab]->set_on(!shown_panel_ && tab == wanted_);
}

void session_page_t::see_monitor(uint8_t index) {
    seen_ = index;
    view_.select_monitor(index);
}

void session_page_t::take_screenshot() {
    const auto shown = pictures_.find(seen_);
    if (shown == pictures_.end())
        return;
    surface_t picture;
    shown->second->read_anew();
    shown->second->read([&](const surface_t& now, const block_map_t&) {
        picture = surface_t(now.size(), now.format());
        picture.copy_pixels(now);
    });
    shown->second->read_anew(); // for the view
    const session_t::surroundings_t surroundings = application().surroundings();
    const string_t path = screenshot_path(surroundings.settings);
    surroundings.pool.workers().post([this, port = port_, picture, path] {
        if (!save_screenshot(picture, path))
            port->post([this, path] { show_lost_screenshot(path); });
    });
}

void session_page_t::show_lost_screenshot(const string_t& path) {
    log_write_l4("session page", "can't write the screenshot %S", path);
    if (dialogs().has_dialog()) // that says more important things
        return;
    dialogs().show_dialog(
        message_dialog({.drawing = {"camera", 48, alert_red}, .title = tr("kl.dlg.screenshot_failed.title")},
                       string_format(runtime_format(tr("kl.dlg.screenshot_failed.msg")), path)));
}

} // namespace app
