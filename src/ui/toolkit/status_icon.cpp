#include "ui/toolkit/status_icon.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include "base/errors/call_logged.h"
#include "ui/toolkit/program_icon.h"

namespace app {

namespace {

const log_source_t& log() {
    static const log_source_t source("status icon");
    return source;
}

} // namespace

status_icon_t::status_icon_t(const string_t& title, callable_t<void()> clicked,
                             std::vector<menu_item_t> items)
    : title_(title), clicked_(std::move(clicked)), menu_(std::move(items)) {
    make();
}

status_icon_t::~status_icon_t() {
    end();
}

void status_icon_t::make() {
    again_.stop();
    end();
    icon_ = gtk_status_icon_new_from_pixbuf(program_icon().pixbuf());
    gtk_status_icon_set_title(icon_, title_.c_str());
    gtk_status_icon_set_name(icon_, title_.c_str());
    gtk_status_icon_set_tooltip_text(icon_, title_.c_str());
    gtk_status_icon_set_visible(icon_, is_visible_);
    const auto on_click = [](status_icon_t* self) { call_logged(log(), self->clicked_); };
    const auto on_menu = [](status_icon_t* self) { call_logged(log(), [self] { self->menu_.show(); }); };
    g_signal_connect_swapped(icon_, "activate", G_CALLBACK(+on_click), this);
    g_signal_connect_swapped(icon_, "popup-menu", G_CALLBACK(+on_menu), this);

    // A panel that crashes may take the icon's window with it. GTK then ends that, and never makes another
    // one.
    gpointer window = nullptr;
    gdk_window_get_user_data(gdk_window_lookup(gtk_status_icon_get_x11_window_id(icon_)), &window);
    window_ = GTK_WIDGET(g_object_ref(window)); // which the icon would use all the same
    const auto on_destroy = [](status_icon_t* self) { self->again_.start(0); };
    g_signal_connect_swapped(window_, "destroy", G_CALLBACK(+on_destroy), this);
}

void status_icon_t::end() {
    if (!icon_)
        return;
    g_signal_handlers_disconnect_by_data(icon_, this);
    g_signal_handlers_disconnect_by_data(window_, this);
    gtk_status_icon_set_visible(icon_, FALSE);
    g_object_unref(icon_);
    g_object_unref(window_);
}

void status_icon_t::set_visible(bool on) {
    is_visible_ = on;
    gtk_status_icon_set_visible(icon_, on);
}

} // namespace app
