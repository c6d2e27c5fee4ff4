/*
 * Wraps a GTK widget: holds a reference to it, records its signal handlers, and passes on
 * visibility, size, focus and place. Handlers are connected through signals_t, which enters them
 * in the widget's list, and the destructor cuts them before it destroys the widget.
 */
#include "ui/toolkit/widget.h"

#include <gtk/gtk.h>

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/held_focus.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/valid_text.h"

namespace app {

// Takes over the floating reference, so widget_ stays valid even after GTK destroys the widget.
// Windows and menus aren't shown yet, as they would appear on the screen at once.
widget_t::widget_t(GtkWidget* made) : widget_(made) {
    g_object_ref_sink(made);
    gtk_widget_set_redraw_on_allocate(made, TRUE); // boxes paint, too
    if (!GTK_IS_WINDOW(made) && !GTK_IS_MENU(made))
        gtk_widget_show(made);
}

void widget_t::stop_listening() {
    // The list is emptied first, so a second call finds nothing to do. The reference taken in
    // connect_raw() keeps each object valid until here.
    for (const connection_t& connection : std::exchange(connections_, {})) {
        if (g_signal_handler_is_connected(connection.object,
                                          connection.id)) // GTK does that for what it destroys
            g_signal_handler_disconnect(connection.object, connection.id);
        g_object_unref(connection.object);
    }
}

widget_t::~widget_t() {
    // First of all, or signals sent during destruction would reach an object that is half gone.
    stop_listening();
    if (GTK_IS_MENU(widget_))
        gtk_menu_popdown(GTK_MENU(widget_));
    gtk_widget_destroy(widget_);
    g_object_unref(widget_);
}

signals_t& signals_t::connect_raw(const char* signal, GCallback call, bool after) {
    const gulong id = g_signal_connect_data(
        emitter_, signal, call, widget_, nullptr, after ? G_CONNECT_AFTER : static_cast<GConnectFlags>(0));
    widget_->connections_.push_back({g_object_ref(emitter_), id});
    return *this;
}

void widget_t::set_visible(bool on) {
    gtk_widget_set_visible(widget_, on);
}
bool widget_t::is_visible() const {
    return gtk_widget_get_visible(widget_);
}
bool widget_t::is_mapped() const {
    return gtk_widget_get_mapped(widget_);
}
void widget_t::set_enabled(bool on) {
    gtk_widget_set_sensitive(widget_, on);
}
bool widget_t::is_enabled() const {
    return gtk_widget_is_sensitive(widget_);
}
void widget_t::set_tooltip(const string_t& text) {
    const string_t valid = valid_text(text);
    char* const old = gtk_widget_get_tooltip_text(widget_);
    const bool is_new = valid != string_t(old); // GTK tells screen readers of the same text, too
    g_free(old);
    if (!is_new)
        return;
    gtk_widget_set_tooltip_text(widget_, valid.is_empty() ? nullptr : valid.c_str());
    if (GTK_IS_IMAGE(widget_)) // screen readers find no other name for it
        atk_object_set_name(gtk_widget_get_accessible(widget_), valid.c_str());
}
// What GTK is told to request it takes even where the widget needs more, and cuts it. So it is told only
// while the widget needs less.
void widget_t::set_size(extent_t least) {
    least_ = scaled(least);
    request_ = least_;
    gtk_widget_set_size_request(widget_, request_.width, request_.height);
    // Connected once, however often the size is set.
    if (!std::exchange(has_least_, true))
        signals_t(this, widget_).connect<&widget_t::on_size_request>("size-request");
}
// With a least size of 100 by 30 and a need of 80 by 40, this requests 100 and -1, which leaves
// the height to GTK. Only a changed request is passed on, since each one makes GTK measure again.
void widget_t::on_size_request(GtkRequisition* needed) {
    const extent_t request = {needed->width < least_.width ? least_.width : -1,
                              needed->height < least_.height ? least_.height : -1};
    if (std::exchange(request_, request) != request)
        gtk_widget_set_size_request(widget_, request.width, request.height);
}
void widget_t::grab_focus() {
    gtk_widget_grab_focus(field());
}
void widget_t::hold_focus() {
    app::hold_focus(widget_);
}
void widget_t::focus_first() {
    gtk_widget_child_focus(widget_, GTK_DIR_TAB_FORWARD);
}
void widget_t::redraw() {
    gtk_widget_queue_draw(widget_);
}

// In screen coordinates, and empty until the widget has a GDK window.
rect_t widget_t::place() const {
    GdkWindow* const window = gtk_widget_get_window(widget_);
    if (!window)
        return {};
    GtkAllocation area;
    gtk_widget_get_allocation(widget_, &area);
    point_t corner;
    gdk_window_get_origin(window, &corner.x, &corner.y);
    // Without a window of its own it lies in its parent's: at 10, 20 in one at 300, 200 it starts
    // at 310, 220. Otherwise the origin is already its corner.
    if (!gtk_widget_get_has_window(widget_))
        corner += {area.x, area.y};
    return {corner, {area.width, area.height}};
}

} // namespace app
