#include "ui/toolkit/tile_box.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/scale.h"

namespace app {

tile_box_t::tile_box_t(const tile_box_layout_t& layout) : container_t(gtk_fixed_new()), layout_(layout) {
    signals_t(this, gtk())
        .connect<&tile_box_t::on_size_request>("size-request")
        .connect<&tile_box_t::on_size_allocate>("size-allocate", true);
}

void tile_box_t::append(child_t child) {
    gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(child)).widget);
}

std::vector<tile_box_t::tile_t> tile_box_t::arrange(int32_t width) const {
    struct line_t {
        extent_t size;
        std::vector<size_t> tiles;
    };
    const int32_t gap = scaled(layout_.spacing);
    std::vector<tile_t> tiles;
    std::vector<line_t> rows;
    GList* const children = gtk_container_get_children(GTK_CONTAINER(gtk()));
    for (GList* child = children; child; child = child->next) {
        GtkWidget* const widget = GTK_WIDGET(child->data);
        if (!gtk_widget_get_visible(widget))
            continue;
        GtkRequisition size;
        gtk_widget_get_child_requisition(widget, &size);
        auto row = std::ranges::find_if(
            rows, [&](const line_t& one) { return one.size.width + gap + size.width <= width; });
        if (row == rows.end())
            row = rows.insert(row, line_t{{-gap, 0}, {}});
        const int32_t left = row->size.width + gap;
        row->size = {left + size.width, std::max(row->size.height, size.height)};
        row->tiles.push_back(tiles.size());
        tiles.push_back({widget, {left, 0, left + size.width, 0}});
    }
    g_list_free(children);

    int32_t top = 0;
    for (const line_t& row : rows) {
        const int32_t indent = layout_.is_centered ? std::max(0, (width - row.size.width) / 2) : 0;
        for (const size_t index : row.tiles) {
            rect_t& place = tiles[index].place;
            place = {place.left + indent, top, place.right + indent, top + row.size.height};
        }
        top += row.size.height + gap;
    }
    return tiles;
}

// As wide as the broadest of them; the height follows from the width that it gets.
void tile_box_t::on_size_request(GtkRequisition* needed) {
    *needed = {};
    for (const tile_t& tile : arrange(0))
        needed->width = std::max(needed->width, tile.place.width());
    for (const tile_t& tile : arrange(std::max(width_, needed->width)))
        needed->height = std::max(needed->height, tile.place.bottom);
}

void tile_box_t::on_size_allocate(GdkRectangle* place) {
    if (std::exchange(width_, place->width) != place->width)
        gtk_widget_queue_resize(gtk());
    for (const tile_t& tile : arrange(width_)) {
        point_t now;
        gtk_container_child_get(GTK_CONTAINER(gtk()), tile.widget, "x", &now.x, "y", &now.y, nullptr);
        if (now != tile.place.top_left())
            gtk_fixed_move(GTK_FIXED(gtk()), tile.widget, tile.place.left, tile.place.top);
        GdkRectangle own = {
            place->x + tile.place.left, place->y + tile.place.top, tile.place.width(), tile.place.height()};
        gtk_widget_size_allocate(tile.widget, &own);
    }
}

} // namespace app
