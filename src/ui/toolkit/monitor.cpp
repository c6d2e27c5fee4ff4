#include "ui/toolkit/monitor.h"

#include <gtk/gtk.h>

namespace app {

rect_t monitor_at(GtkWidget* widget, point_t place) {
    GdkScreen* const screen = gtk_widget_get_screen(widget);
    GdkRectangle monitor;
    gdk_screen_get_monitor_geometry(
        screen, gdk_screen_get_monitor_at_point(screen, place.x, place.y), &monitor);
    return {monitor.x, monitor.y, monitor.x + monitor.width, monitor.y + monitor.height};
}

} // namespace app
