#include "ui/toolkit/window.h"

#include <gdk/gdkx.h>

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/program_icon.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/shield.h"

namespace app {

namespace {

extent_t monitor_size(GtkWidget* window) { // on which it stands, or will at first
    GdkScreen* const screen = gtk_widget_get_screen(window);
    GdkWindow* const own = gtk_widget_get_window(window);
    GdkRectangle monitor;
    gdk_screen_get_monitor_geometry(screen,
                                    own ? gdk_screen_get_monitor_at_window(screen, own)
                                        : gdk_screen_get_primary_monitor(screen),
                                    &monitor);
    return {monitor.width, monitor.height};
}

} // namespace

window_t::window_t(const window_style_t& style) : window_t(gtk_window_new(GTK_WINDOW_TOPLEVEL), style) {}

window_t::window_t(GtkWidget* made, const window_style_t& style) : container_t(made) {
    GtkWindow* const window = GTK_WINDOW(gtk());
    gtk_window_set_decorated(window, style.has_border);
    gtk_window_set_skip_taskbar_hint(window, !style.is_listed);
    gtk_window_set_position(window, GTK_WIN_POS_CENTER); // where no window manager knows better
    const extent_t size = scaled(style.size);
    gtk_window_set_default_size(window, size.width, size.height);
    set_title(style.title);
    if (style.icon)
        gtk_window_set_icon(window, program_icon(style.icon).pixbuf());
    signals_t(this, window)
        .connect<&window_t::on_delete>("delete-event")
        .connect<&window_t::on_focus_event>("focus-in-event")
        .connect<&window_t::on_focus_event>("focus-out-event")
        .connect<&window_t::on_key>("key-press-event")
        .connect<&window_t::on_state>("window-state-event")
        .connect<&window_t::on_size_request>("size-request")
        .connect<&window_t::on_map>("map")
        .connect<&window_t::on_mapped>("map-event")
        .connect<&window_t::let_draw>("unmap");
}

void window_t::set_content(child_t content) {
    clear();
    gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(content)).widget);
}

void window_t::show() {
    uint32_t time = gtk_get_current_event_time();
    // Where another process has told that the user wants it, his last click here is an old one, and window
    // managers would leave the window where it is.
    if (time == GDK_CURRENT_TIME && is_visible())
        time = gdk_x11_get_server_time(gtk_widget_get_window(gtk()));
    gtk_window_present_with_time(GTK_WINDOW(gtk()), time);
}
void window_t::show_aside() {
    GtkWindow* const window = GTK_WINDOW(gtk());
    GdkWindow* const own = gtk_widget_get_window(gtk());
    if (is_minimized_ || (own && gdk_window_get_state(own) & GDK_WINDOW_STATE_ICONIFIED)) {
        // An icon that comes back takes the keyboard, and the window manager may still be about to make it.
        // So the X server gets another window: whatever is yet to happen to the old one, this one stays.
        hide();
        gtk_widget_unrealize(gtk());
        gtk_window_deiconify(window);
        is_minimized_ = false;
    }
    gtk_window_set_focus_on_map(window, FALSE);
    set_visible(true);
    gdk_window_raise(gtk_widget_get_window(gtk()));
}
void window_t::minimize() {
    is_minimized_ = true;
    gtk_window_iconify(GTK_WINDOW(gtk()));
}
void window_t::set_title(const string_t& title) {
    gtk_window_set_title(GTK_WINDOW(gtk()), title.c_str());
}
void window_t::move(point_t corner) {
    gtk_window_move(GTK_WINDOW(gtk()), corner.x, corner.y);
}
void window_t::resize(extent_t size) {
    size = scaled(size);
    const extent_t monitor = monitor_size(gtk());
    gtk_window_resize(
        GTK_WINDOW(gtk()), std::min(size.width, monitor.width), std::min(size.height, monitor.height));
}
void window_t::place_beside(const rect_t& anchor, popup_side_t side, extent_t room) {
    const rect_t monitor = monitor_at(gtk(), anchor.center());
    most_ = monitor.extent();
    gtk_window_resize(GTK_WINDOW(gtk()), 1, 1); // it may have held more before
    GtkRequisition size;
    gtk_widget_size_request(gtk(), &size);
    room = scaled(room);
    move(popup_place(
        monitor, anchor, {std::max(size.width, room.width), std::max(size.height, room.height)}, side));
}
void window_t::set_full_screen(bool on) {
    on ? gtk_window_fullscreen(GTK_WINDOW(gtk())) : gtk_window_unfullscreen(GTK_WINDOW(gtk()));
}
void window_t::set_above(bool on) {
    gtk_window_set_keep_above(GTK_WINDOW(gtk()), on);
}
void window_t::set_sticky(bool on) {
    on ? gtk_window_stick(GTK_WINDOW(gtk())) : gtk_window_unstick(GTK_WINDOW(gtk()));
}
// Some window managers fall over a window that still asks for attention when it goes.
void window_t::hide() {
    gtk_window_set_urgency_hint(GTK_WINDOW(gtk()), FALSE);
    set_visible(false);
}
void window_t::ask_for_attention() {
    gtk_window_set_urgency_hint(GTK_WINDOW(gtk()), TRUE);
}
bool window_t::has_focus() const {
    return gtk_window_is_active(GTK_WINDOW(gtk()));
}

bool may_take_keyboard(const widget_t& taker) {
    GtkWidget* const window = gtk_widget_get_toplevel(taker.gtk());
    if (!GTK_IS_WINDOW(window) || !gtk_widget_get_mapped(window)) // nobody can write there yet
        return true;
    if (!gtk_widget_get_mapped(taker.gtk()))
        return false;
    GtkWidget* const focus = gtk_window_get_focus(GTK_WINDOW(window));
    const bool is_written_in =
        focus && gtk_widget_get_mapped(focus) && (GTK_IS_EDITABLE(focus) || GTK_IS_TEXT_VIEW(focus));
    return !is_written_in || is_asked_for();
}

extent_t screen_size() {
    const extent_t pixels = {gdk_screen_width(), gdk_screen_height()};
    return pixels.scale_rounded(1 / ui_scale());
}

// No window is larger than its screen, title and all.
void window_t::on_size_request(GtkRequisition* needed) {
    GdkWindow* const own = gtk_widget_get_window(gtk());
    extent_t monitor = most_ ? *most_ : monitor_size(gtk());
    needed->width = std::min(needed->width, monitor.width);
    constexpr int32_t highest_title = 100;
    if (own && needed->height > monitor.height - highest_title) { // else nobody has to ask the X server
        point_t frame, inside; // by their sizes, it would depend on what is asked for here
        gdk_window_get_root_origin(own, &frame.x, &frame.y);
        gdk_window_get_origin(own, &inside.x, &inside.y);
        monitor.height -= std::clamp(inside.y - frame.y + inside.x - frame.x, 0, highest_title);
    }
    needed->height = std::min(needed->height, monitor.height);
}

// Nobody sees what is drawn before the window manager has given the window its place and size.
void window_t::on_map() {
    if (!std::exchange(waits_for_place_, true))
        gdk_window_freeze_updates(gtk_widget_get_window(gtk()));
    gdk_display_flush(gtk_widget_get_display(gtk())); // it may begin
}
bool window_t::on_mapped(GdkEvent* /*event*/) {
    let_draw();
    return false;
}
void window_t::let_draw() {
    if (std::exchange(waits_for_place_, false))
        gdk_window_thaw_updates(gtk_widget_get_window(gtk()));
}

bool window_t::on_delete(GdkEvent* /*event*/) {
    const callable_t<void()> asked = close_asked_;
    if (asked)
        asked();
    else
        hide();
    return true; // GTK itself destroys no window
}

bool window_t::on_focus_event(GdkEventFocus* event) {
    gtk_window_set_urgency_hint(GTK_WINDOW(gtk()), FALSE); // also of what has come while he was here
    call_handler(focused_, event->in != 0);
    return false;
}

// Tiling window managers, for instance, make no icons: whoever writes here still has it before him.
bool window_t::on_key(GdkEventKey* /*event*/) {
    is_minimized_ = false;
    return false;
}

bool window_t::on_state(GdkEventWindowState* event) {
    if (event->changed_mask & ~event->new_window_state & GDK_WINDOW_STATE_ICONIFIED)
        is_minimized_ = false; // the user has taken it back
    if (event->changed_mask & ~event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN)
        call_handler(full_screen_ended_);
    call_handler(seen_,
                 !(event->new_window_state & (GDK_WINDOW_STATE_ICONIFIED | GDK_WINDOW_STATE_WITHDRAWN)));
    return false;
}

} // namespace app
