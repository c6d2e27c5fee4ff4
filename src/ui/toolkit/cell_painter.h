#pragma once

#include "ui/toolkit/drawing.h"
#include "ui/toolkit/label.h"

namespace app {

// Paints what has no widget of its own, such as a tile among thousands. The origin is its corner, and all
// numbers are pixels at 96 dpi, wherever it is shown.
class cell_painter_t {
public:
    cell_painter_t(GtkWidget* widget, cairo_t* to, extent_t size) : widget_(widget), to_(to), size_(size) {}
    extent_t size() const; // of the whole

    void fill(const rect_t& area, color_t color);
    void fill(const rect_t& area, color_t from, color_t to);          // from its corner down to the right
    void frame(const rect_t& area, color_t color, int32_t width = 1); // inside the area
    void draw(const drawing_t& drawing, point_t corner);
    void draw(const picture_t& picture, const rect_t& room);  // in the middle, as large as fits
    void cover(const rect_t& area, const picture_t& picture); // all of it, and cut what is too much
    // In the middle of the height. What doesn't fit is cut, with "..."; a line that is too high gets smaller.
    void write(const string_t& text, const rect_t& room, const text_style_t& style = {});

    int32_t text_width(const string_t& text, const text_style_t& style = {}) const;

private:
    void draw_scaled(const picture_t& picture, const rect_t& place, double factor);
    PangoLayout* lay_out(const string_t& text, const text_style_t& style) const; // the caller's

    GtkWidget* const widget_;
    cairo_t* const to_;
    const extent_t size_; // in pixels of the screen
};

} // namespace app
