#include "ui/toolkit/wrap_box.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

wrap_box_t::wrap_box_t(const wrap_layout_t& layout)
    : container_t(gtk_scrolled_window_new(nullptr, nullptr), gtk_fixed_new()), layout_(layout) {
    GtkScrolledWindow* const area = GTK_SCROLLED_WINDOW(gtk());
    gtk_scrolled_window_set_policy(area, GTK_POLICY_AUTOMATIC, GTK_POLICY_AUTOMATIC);
    gtk_scrolled_window_add_with_viewport(area, holder());
    GtkWidget* const port = gtk_widget_get_parent(holder());
    gtk_viewport_set_shadow_type(GTK_VIEWPORT(port), GTK_SHADOW_NONE);
    const GdkColor background = gdk_color(layout.background);
    gtk_widget_modify_bg(port, GTK_STATE_NORMAL, &background);
    gtk_container_set_focus_vadjustment(GTK_CONTAINER(holder()), gtk_scrolled_window_get_vadjustment(area));
    if (layout.most_rows > 0)
        signals_t(this, gtk()).connect<&wrap_box_t::on_area_size_request>("size-request", true);
    else
        set_size(layout.size);
    signals_t(this, holder())
        .connect<&wrap_box_t::on_size_request>("size-request")
        .connect<&wrap_box_t::on_size_allocate>("size-allocate", true);
}

void wrap_box_t::append(child_t child) {
    gtk_container_add(GTK_CONTAINER(holder()), take(std::move(child)).widget);
}

int32_t wrap_box_t::arrange(int32_t width, bool moves) const {
    const int32_t gap = scaled(layout_.spacing);
    point_t at;
    int32_t row_height = 0;
    GList* const children = gtk_container_get_children(GTK_CONTAINER(holder()));
    for (GList* child = children; child; child = child->next) {
        GtkWidget* const widget = GTK_WIDGET(child->data);
        if (!gtk_widget_get_visible(widget))
            continue;
        GtkRequisition size;
        gtk_widget_get_child_requisition(widget, &size);
        if (at.x && at.x + size.width > width) {
            at = {0, at.y + row_height + gap};
            row_height = 0;
        }
        row_height = std::max({row_height, scaled(layout_.row_height), size.height});
        if (moves) {
            point_t now;
            gtk_container_child_get(GTK_CONTAINER(holder()), widget, "x", &now.x, "y", &now.y, nullptr);
            if (now != at)
                gtk_fixed_move(GTK_FIXED(holder()), widget, at.x, at.y);
        }
        at.x += size.width + gap;
    }
    g_list_free(children);
    return at.y + row_height;
}

// As wide as the widest child, so that it can be scrolled into view; the height follows from the width.
void wrap_box_t::on_size_request(GtkRequisition* needed) {
    needed->width = 0;
    const GtkCallback widen = [](GtkWidget* child, gpointer width) {
        GtkRequisition size;
        gtk_widget_get_child_requisition(child, &size);
        if (gtk_widget_get_visible(child))
            *static_cast<int*>(width) = std::max(*static_cast<int*>(width), size.width);
    };
    gtk_container_foreach(GTK_CONTAINER(holder()), widen, &needed->width);
    needed->height = arrange(std::max(width_, needed->width), false);
}

// By itself the area would also ask for the room of a scroll bar's arrows.
void wrap_box_t::on_area_size_request(GtkRequisition* needed) {
    const int32_t row = scaled(layout_.row_height) + scaled(layout_.spacing);
    const int32_t most = static_cast<int32_t>(layout_.most_rows) * row - scaled(layout_.spacing);
    GtkRequisition content;
    gtk_widget_get_child_requisition(holder(), &content);
    needed->height = std::min(content.height, most);
}

void wrap_box_t::on_size_allocate(GdkRectangle* place) {
    if (std::exchange(width_, place->width) != place->width)
        gtk_widget_queue_resize(layout_.most_rows > 0 ? gtk() : holder());
    arrange(width_, true);
}

} // namespace app
