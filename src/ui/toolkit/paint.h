#pragma once

#include "base/names.h"
#include "base/system/color.h"
#include "base/system/geometry.h"
#include "ui/toolkit/gtk_types.h"

using GdkColor = struct _GdkColor;

namespace app {

// What a widget draws on when GTK asks it to, in pixels of the screen. The origin is the widget's own corner.
class canvas_t {
public:
    canvas_t(GtkWidget* widget, const GdkEventExpose* event);
    ~canvas_t();
    canvas_t(const canvas_t&) = delete;
    canvas_t& operator=(const canvas_t&) = delete;

    operator cairo_t*() const { return cairo_; }
    extent_t size() const { return size_; }

private:
    cairo_t* const cairo_;
    extent_t size_;
};

void set_color(cairo_t* to, color_t color);
void fill(cairo_t* to, const rect_t& area, color_t color);
void frame(cairo_t* to, const rect_t& area, color_t color, int32_t width = 1); // inside; the width at 96 dpi

GdkColor gdk_color(color_t color);
void set_font(GtkWidget* widget, const char* font); // "" changes nothing

} // namespace app
