#include "ui/toolkit/paint.h"

#include <gtk/gtk.h>

#include "ui/toolkit/scale.h"

namespace app {

canvas_t::canvas_t(GtkWidget* widget, const GdkEventExpose* event) : cairo_(gdk_cairo_create(event->window)) {
    GtkAllocation area;
    gtk_widget_get_allocation(widget, &area);
    size_ = {area.width, area.height};
    gdk_cairo_region(cairo_, event->region);
    cairo_clip(cairo_);
    if (!gtk_widget_get_has_window(widget))
        cairo_translate(cairo_, area.x, area.y);
}

canvas_t::~canvas_t() {
    cairo_destroy(cairo_);
}

void set_color(cairo_t* to, color_t color) {
    cairo_set_source_rgba(to, color.red_f(), color.green_f(), color.blue_f(), color.alpha_f());
}

void fill(cairo_t* to, const rect_t& area, color_t color) {
    if (area.is_empty() || color.is_transparent())
        return;
    set_color(to, color);
    cairo_rectangle(to, area.left, area.top, area.width(), area.height());
    cairo_fill(to);
}

void frame(cairo_t* to, const rect_t& area, color_t color, int32_t width) {
    width = scaled(width);
    fill(to, {area.left, area.top, area.right, area.top + width}, color);
    fill(to, {area.left, area.bottom - width, area.right, area.bottom}, color);
    fill(to, {area.left, area.top + width, area.left + width, area.bottom - width}, color);
    fill(to, {area.right - width, area.top + width, area.right, area.bottom - width}, color);
}

GdkColor gdk_color(color_t color) {
    return {0,
            static_cast<guint16>(color.red * 257),
            static_cast<guint16>(color.green * 257),
            static_cast<guint16>(color.blue * 257)};
}

void set_font(GtkWidget* widget, const char* font) {
    if (!*font)
        return;
    PangoFontDescription* const description = pango_font_description_from_string(font);
    gtk_widget_modify_font(widget, description);
    pango_font_description_free(description);
}

} // namespace app
