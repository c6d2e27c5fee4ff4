#include "ui/toolkit/page_scroll.h"

#include <gtk/gtk.h>

#include <algorithm>

namespace app {

void page_scroll_t::move(int32_t by) const {
    if (!scroll || !by)
        return;
    const double last = gtk_adjustment_get_upper(scroll) - gtk_adjustment_get_page_size(scroll);
    gtk_adjustment_set_value(scroll, std::min(gtk_adjustment_get_value(scroll) + by, std::max(0.0, last)));
}

void page_scroll_t::move_to(const rect_t& part) const {
    if (part.top < top)
        move(part.top - top);
    else if (part.bottom > bottom)
        move(std::min(part.bottom - bottom, part.top - top));
}

page_scroll_t page_of(GtkWidget* widget) {
    GtkWidget* const port = gtk_widget_get_ancestor(widget, GTK_TYPE_VIEWPORT);
    int x = 0;
    int y = 0;
    if (!port || !gtk_widget_get_realized(widget) ||
        !gtk_widget_translate_coordinates(widget, port, 0, 0, &x, &y))
        return {};
    GtkAdjustment* const scroll = gtk_viewport_get_vadjustment(GTK_VIEWPORT(port));
    return {scroll, -y, -y + static_cast<int32_t>(gtk_adjustment_get_page_size(scroll))};
}

void set_follows_cursor(GtkWidget* widget) {
    g_object_set_data(G_OBJECT(widget), "follows-cursor", widget);
}
bool follows_cursor(GtkWidget* widget) {
    while (widget && !g_object_get_data(G_OBJECT(widget), "follows-cursor"))
        widget = gtk_widget_get_parent(widget);
    return widget != nullptr;
}

} // namespace app
