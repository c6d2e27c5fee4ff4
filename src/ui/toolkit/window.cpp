#include "ui/toolkit/window.h"

#include <gdk/gdkx.h>

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/held_focus.h"
#include "ui/toolkit/program_icon.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/shield.h"

namespace app {

namespace {

// What the desktop's panels leave free, as the window manager says.
rect_t work_area(GdkScreen* screen) {
    constexpr gulong one_rectangle = 16; // in bytes; each desktop has its own, but panels are on all
    guchar* data = nullptr;
    gint size = 0;
    gdk_property_get(gdk_screen_get_root_window(screen),
                     gdk_atom_intern_static_string("_NET_WORKAREA"),
                     gdk_atom_intern_static_string("CARDINAL"),
                     0,
                     one_rectangle,
                     FALSE,
                     nullptr,
                     nullptr,
                     &size,
                     &data);
    rect_t area = {0, 0, gdk_screen_get_width(screen), gdk_screen_get_height(screen)};
    if (size == 4 * sizeof(long)) { // which Xlib makes of 32 bits
        const long* const numbers = reinterpret_cast<const long*>(data);
        const auto number = [&](int i) { return static_cast<int32_t>(numbers[i]); };
        area = {point_t{number(0), number(1)}, extent_t{number(2), number(3)}};
    }
    g_free(data);
    return area;
}

// For a window with its frame: on the monitor on which it stands, or will at first.
rect_t free_area(GtkWidget* window) {
    GdkScreen* const screen = gtk_widget_get_screen(window);
    GdkWindow* const own = gtk_widget_get_window(window);
    GdkRectangle monitor;
    gdk_screen_get_monitor_geometry(screen,
                                    own ? gdk_screen_get_monitor_at_window(screen, own)
                                        : gdk_screen_get_primary_monitor(screen),
                                    &monitor);
    const rect_t whole = {point_t{monitor.x, monitor.y}, extent_t{monitor.width, monitor.height}};
    rect_t free;
    return rect_intersect(whole, work_area(screen), &free) ? free : whole;
}

// What its frame adds at the left and at the top. At the right and the bottom, it adds as much as at the
// left.
point_t frame_of(GtkWidget* window) {
    constexpr int32_t usual_title = 35; // until the window manager has made it
    GdkWindow* const own = gtk_widget_get_window(window);
    if (!own || !gdk_window_is_visible(own))
        return {0, gtk_window_get_decorated(GTK_WINDOW(window)) ? scaled(usual_title) : 0};
    point_t outside, inside; // by their sizes, it would depend on what the window asks for
    gdk_window_get_root_origin(own, &outside.x, &outside.y);
    gdk_window_get_origin(own, &inside.x, &inside.y);
    return inside - outside;
}

extent_t most_of(GtkWidget* window) {
    const rect_t area = free_area(window);
    const point_t frame = frame_of(window);
    return {area.width() - 2 * frame.x, area.height() - frame.x - frame.y};
}

extent_t cut(extent_t size, extent_t most) {
    return {std::min(size.width, most.width), std::min(size.height, most.height)};
}

} // namespace

window_t::window_t(const window_style_t& style) : window_t(gtk_window_new(GTK_WINDOW_TOPLEVEL), style) {}

window_t::window_t(GtkWidget* made, const window_style_t& style) : container_t(made) {
    GtkWindow* const window = GTK_WINDOW(gtk());
    gtk_window_set_decorated(window, style.has_border);
    gtk_window_set_skip_taskbar_hint(window, !style.is_listed);
    gtk_window_set_position(window, GTK_WIN_POS_CENTER); // where no window manager knows better
    const extent_t size = cut(scaled(style.size), most_of(gtk()));
    gtk_window_set_default_size(window, size.width, size.height);
    set_title(style.title);
    if (style.icon)
        gtk_window_set_icon(window, program_icon(style.icon).pixbuf());
    signals_t(this, window)
        .connect<&window_t::on_delete>("delete-event")
        .connect<&window_t::on_focus_event>("focus-in-event")
        .connect<&window_t::on_focus_event>("focus-out-event")
        .connect<&window_t::on_key>("key-press-event")
        .connect<&window_t::on_key>("key-release-event")
        .connect<&window_t::on_state>("window-state-event")
        .connect<&window_t::on_size_request>("size-request")
        .connect<&window_t::on_map>("map")
        .connect<&window_t::on_mapped>("map-event")
        .connect<&window_t::let_draw>("unmap");
    keep_focus_near(gtk());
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
void window_t::show_in_corner(const window_t& other, int32_t margin) {
    gtk_window_set_transient_for(GTK_WINDOW(gtk()), GTK_WINDOW(other.gtk()));
    GtkRequisition size;
    gtk_widget_size_request(gtk(), &size);
    const rect_t place = other.place();
    move({place.right - size.width - scaled(margin), place.bottom - size.height - scaled(margin)});
    show_aside();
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
    size = cut(scaled(size), most_of(gtk()));
    gtk_window_resize(GTK_WINDOW(gtk()), size.width, size.height);
}
void window_t::place_beside(const rect_t& anchor, popup_side_t side, extent_t room) {
    const rect_t monitor = monitor_at(gtk(), anchor.center());
    most_ = monitor.extent();
    most_->height -= anchor.height(); // on the smallest screen, it would leave nothing else to click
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
static uint32_t idle_ms_of(GtkWidget* window) {
    return gdk_x11_get_server_time(gtk_widget_get_window(window)) -
           gdk_x11_display_get_user_time(gtk_widget_get_display(window));
}
uint32_t window_t::idle_ms() const {
    return idle_ms_of(gtk());
}

void window_t::drop_focus() {
    gtk_window_set_focus(GTK_WINDOW(gtk()), nullptr);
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

bool is_writing(const widget_t& widget) {
    constexpr uint32_t pause_ms = 1000; // nobody who writes pauses for so long, but to read
    GtkWidget* const window = gtk_widget_get_toplevel(widget.gtk());
    return !may_take_keyboard(widget) && gtk_window_is_active(GTK_WINDOW(window)) &&
           idle_ms_of(window) < pause_ms;
}

extent_t screen_size() {
    const extent_t pixels = {gdk_screen_width(), gdk_screen_height()};
    return pixels.scale_rounded(1 / ui_scale());
}

// No window is larger than the room for it, title and all.
void window_t::on_size_request(GtkRequisition* needed) {
    const extent_t size = cut({needed->width, needed->height}, most_ ? *most_ : most_of(gtk()));
    *needed = {size.width, size.height};
}

// Nobody sees what is drawn before the window manager has given the window its place and size.
void window_t::on_map() {
    if (!std::exchange(waits_for_place_, true))
        gdk_window_freeze_updates(gtk_widget_get_window(gtk()));
    gdk_display_flush(gtk_widget_get_display(gtk())); // it may begin
}
bool window_t::on_mapped(GdkEvent* /*event*/) {
    keep_in_free_area();
    let_draw();
    return false;
}
// In the middle of the screen, as it was asked for, a panel may cover its end.
void window_t::keep_in_free_area() {
    GdkWindow* const own = gtk_widget_get_window(gtk());
    if (!gtk_window_get_decorated(GTK_WINDOW(gtk())))
        return;
    const rect_t area = free_area(gtk());
    GdkRectangle place;
    gdk_window_get_frame_extents(own, &place);
    const point_t corner = {std::max(area.left, std::min(place.x, area.right - place.width)),
                            std::max(area.top, std::min(place.y, area.bottom - place.height))};
    if (corner != point_t{place.x, place.y})
        move(corner);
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
    if (host_key_)
        host_key_->forget();
    call_handler(focused_, event->in != 0);
    return false;
}

// Tiling window managers, for instance, make no icons: whoever writes here still has it before him.
bool window_t::on_key(GdkEventKey* event) {
    is_minimized_ = false;
    if (host_key_)
        host_key_->handle(event);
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
