#include "ui/toolkit/control.h"

#include <gdk/gdkkeysyms.h>

#include <algorithm>
#include <cstdlib>

#include "ui/toolkit/composed.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"

namespace app {

namespace {

point_t place_of(const GdkEventButton* event) {
    return {static_cast<int32_t>(event->x_root), static_cast<int32_t>(event->y_root)};
}

struct {
    const control_t* control = nullptr; // null, too, once it has gone
    uint32_t time = 0;
    point_t place;
} last_press;

// The second click of two is meant for what the first one was. Something else may have come to its place by
// then: where a tab has closed, the next one has its cross.
bool is_for_another(const control_t* control, const GdkEventButton* event) {
    gint most_ms = 0;
    gint most_pixels = 0;
    g_object_get(gtk_settings_get_default(),
                 "gtk-double-click-time",
                 &most_ms,
                 "gtk-double-click-distance",
                 &most_pixels,
                 nullptr);
    const point_t way = place_of(event) - last_press.place;
    return last_press.control != control && event->time - last_press.time < static_cast<uint32_t>(most_ms) &&
           std::max(std::abs(way.x), std::abs(way.y)) <= most_pixels;
}

} // namespace

control_t::control_t(keys_t keys, buttons_t buttons)
    : container_t(make_spoken_box(*this)), keys_(keys), buttons_(buttons) {
    // Without a window of its own to be seen, the background is that of whatever lies behind.
    gtk_event_box_set_visible_window(GTK_EVENT_BOX(gtk()), FALSE);
    gtk_widget_set_can_focus(gtk(), keys != keys_t::none);
    signals_t(this, gtk())
        .connect<&control_t::on_press>("button-press-event")
        .connect<&control_t::on_release>("button-release-event")
        .connect<&control_t::on_crossing>("enter-notify-event")
        .connect<&control_t::on_crossing>("leave-notify-event")
        .connect<&control_t::on_focus>("focus-in-event")
        .connect<&control_t::on_focus>("focus-out-event")
        .connect<&control_t::on_key_press>("key-press-event")
        .connect<&control_t::on_key_release>("key-release-event")
        .connect<&control_t::on_state_changed>("state-changed")
        .connect<&control_t::on_expose>("expose-event");
}

control_t::~control_t() {
    forget_control(gtk());
    if (last_press.control == this)
        last_press.control = nullptr;
}

void control_t::set_content(child_t content) {
    gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(content)).widget);
}

void control_t::keep_for_pointer() {
    gtk_widget_set_can_focus(gtk(), FALSE);
}

void control_t::show_hand() {
    has_hand_ = true;
}

void control_t::click() {
    call_handler(clicked_);
}

std::optional<uint32_t> control_t::pressed_at() const {
    const bool is_click = last_press.control == this && current_event_type() == GDK_BUTTON_RELEASE;
    return is_click ? std::optional(last_press.time) : std::nullopt;
}

void control_t::change_look() {
    on_look_changed();
    redraw();
}

bool control_t::on_press(GdkEventButton* event) {
    if (event->type != GDK_BUTTON_PRESS || (buttons_ == buttons_t::left && event->button != 1))
        return false;
    if (is_for_another(this, event))
        return true;
    last_press = {this, event->time, place_of(event)};
    is_pressed_ = true;
    if (keys_ == keys_t::space) // a button leaves it with the text that is being written
        grab_focus();
    change_look();
    finish_composed(gtk()); // the click may take what is written. The last thing, as that may have a handler
    return true;
}

bool control_t::on_release(GdkEventButton* event) {
    if (!is_pressed_ || (buttons_ == buttons_t::left && event->button != 1))
        return false;
    // Where the button went up tells, not the crossings: a window manager that looks at the click first lets
    // the pointer seem to leave.
    const bool is_click = is_enabled() && place().contains_point(place_of(event));
    is_pressed_ = false;
    change_look();
    if (is_click)
        click();
    return true;
}

bool control_t::on_crossing(GdkEventCrossing* event) {
    is_hovered_ = event->type == GDK_ENTER_NOTIFY;
    if (has_hand_) {
        GdkCursor* const hand = is_hovered_ ? gdk_cursor_new(GDK_HAND2) : nullptr;
        gdk_window_set_cursor(event->window, hand);
        if (hand)
            gdk_cursor_unref(hand);
    }
    change_look();
    return false;
}

bool control_t::on_focus(GdkEventFocus* event) {
    is_focused_ = event->in;
    key_.forget();
    change_look();
    return true;
}

bool control_t::on_key_press(GdkEventKey* event) {
    const bool counts = (event->keyval == GDK_KEY_space && keys_ != keys_t::none) ||
                        (is_return(event->keyval) && keys_ == keys_t::space_and_return);
    if (counts)
        key_.press(event);
    return counts;
}

bool control_t::on_key_release(GdkEventKey* event) {
    if (!key_.release(event))
        return false;
    if (is_enabled())
        click();
    return true;
}

void control_t::on_state_changed(int /*before*/) {
    if (!is_enabled()) {
        is_pressed_ = false;
        key_.forget();
    }
    change_look();
}

bool control_t::on_expose(GdkEventExpose* event) {
    const canvas_t canvas(gtk(), event);
    draw(canvas, canvas.size());
    return false; // the content is drawn over it
}

link_area_t::link_area_t(child_t content, callable_t<void()> clicked) : control_t(keys_t::space_and_return) {
    set_content(std::move(content));
    on_click(std::move(clicked));
    show_hand();
}

void link_area_t::draw(cairo_t* to, extent_t size) {
    if (is_focused())
        frame(to, rect_t(size), strong_blue);
}

text_link_t::text_link_t(const string_t& text, callable_t<void()> clicked, text_style_t style)
    : control_t(keys_t::space_and_return), label_(text, (style.is_underlined = true, style)) {
    set_content(label_);
    on_click(std::move(clicked));
    show_hand();
}

void text_link_t::draw(cairo_t* to, extent_t size) {
    if (is_focused())
        frame(to, rect_t(size), strong_blue);
}

} // namespace app
