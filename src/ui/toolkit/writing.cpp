#include "ui/toolkit/writing.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include "ui/toolkit/window.h"

namespace app {

bool is_writing(const widget_t& widget) {
    constexpr uint32_t pause_ms = 1000; // nobody who writes pauses for so long, but to read
    GtkWidget* const window = gtk_widget_get_toplevel(widget.gtk());
    if (may_take_keyboard(widget) || !gtk_window_is_active(GTK_WINDOW(window)))
        return false;
    const uint32_t last = gdk_x11_display_get_user_time(gtk_widget_get_display(window));
    return gdk_x11_get_server_time(gtk_widget_get_window(window)) - last < pause_ms;
}

} // namespace app
