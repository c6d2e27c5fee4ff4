#include "ui/toolkit/status_icon.h"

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
    : clicked_(std::move(clicked)), menu_(std::move(items)),
      icon_(gtk_status_icon_new_from_pixbuf(program_icon().pixbuf())) {
    gtk_status_icon_set_title(icon_, title.c_str());
    gtk_status_icon_set_name(icon_, title.c_str());
    gtk_status_icon_set_tooltip_text(icon_, title.c_str());
    const auto on_click = [](status_icon_t* self) { call_logged(log(), self->clicked_); };
    const auto on_menu = [](status_icon_t* self) { call_logged(log(), [self] { self->menu_.show(); }); };
    g_signal_connect_swapped(icon_, "activate", G_CALLBACK(+on_click), this);
    g_signal_connect_swapped(icon_, "popup-menu", G_CALLBACK(+on_menu), this);
}

status_icon_t::~status_icon_t() {
    g_signal_handlers_disconnect_by_data(icon_, this);
    gtk_status_icon_set_visible(icon_, FALSE);
    g_object_unref(icon_);
}

void status_icon_t::set_visible(bool on) {
    gtk_status_icon_set_visible(icon_, on);
}

} // namespace app
