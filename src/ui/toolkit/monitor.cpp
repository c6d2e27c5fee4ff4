#include "ui/toolkit/monitor.h"

#include <gtk/gtk.h>

#include <algorithm>

namespace app {

namespace {

struct span_t {
    int32_t first;
    int32_t end;
};

int32_t within(span_t room, int32_t wanted, int32_t size) {
    return std::max(room.first, std::min(wanted, room.end - size));
}

int32_t beside(span_t room, span_t anchor, int32_t size) {
    const bool fits_behind = anchor.end + size <= room.end;
    const bool fits_before = anchor.first - size >= room.first;
    return within(room, !fits_behind && fits_before ? anchor.first - size : anchor.end, size);
}

} // namespace

rect_t monitor_at(GtkWidget* widget, point_t place) {
    GdkScreen* const screen = gtk_widget_get_screen(widget);
    GdkRectangle monitor;
    gdk_screen_get_monitor_geometry(
        screen, gdk_screen_get_monitor_at_point(screen, place.x, place.y), &monitor);
    return {monitor.x, monitor.y, monitor.x + monitor.width, monitor.y + monitor.height};
}

point_t popup_place(const rect_t& monitor, const rect_t& anchor, extent_t size, popup_side_t side) {
    const span_t across = {monitor.left, monitor.right}, down = {monitor.top, monitor.bottom};
    if (side == popup_side_t::right)
        return {beside(across, {anchor.left, anchor.right}, size.width),
                within(down, anchor.top, size.height)};
    return {within(across, anchor.left, size.width), beside(down, {anchor.top, anchor.bottom}, size.height)};
}

} // namespace app
