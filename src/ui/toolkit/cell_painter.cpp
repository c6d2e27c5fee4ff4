/*
 * Turns places given for 96 dpi into pixels of the screen and paints there with cairo and Pango.
 * Shapes and pictures go through on_screen(), while texts are first laid out by lay_out(), for
 * measuring and writing alike. Clips and scales are set between cairo_save() and cairo_restore(),
 * so one call doesn't affect the next on the shared context.
 */
#include "ui/toolkit/cell_painter.h"

#include <algorithm>
#include <cmath>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/valid_text.h"

namespace app {

namespace {

// Scales the edges instead of width and height: two areas that share an edge still share it after
// rounding, without a gap or an overlap.
rect_t on_screen(const rect_t& area) {
    return {scaled(area.left), scaled(area.top), scaled(area.right), scaled(area.bottom)};
}

} // namespace

extent_t cell_painter_t::size() const {
    return {unscaled(size_.width), unscaled(size_.height)};
}

void cell_painter_t::fill(const rect_t& area, color_t color) {
    app::fill(to_, on_screen(area), color);
}

void cell_painter_t::fill(const rect_t& area, color_t from, color_t to) {
    const rect_t place = on_screen(area);
    // The colours run at 45 degrees, over a square with the longer side. So only a square area
    // reaches the second colour in its far corner: one of 200 x 50 gets to (200 + 50) / 400, or
    // 62.5 % of the way.
    const int32_t length = std::max(place.width(), place.height());
    cairo_pattern_t* const colors =
        cairo_pattern_create_linear(place.left, place.top, place.left + length, place.top + length);
    cairo_pattern_add_color_stop_rgba(colors, 0, from.red_f(), from.green_f(), from.blue_f(), from.alpha_f());
    cairo_pattern_add_color_stop_rgba(colors, 1, to.red_f(), to.green_f(), to.blue_f(), to.alpha_f());
    cairo_set_source(to_, colors);
    cairo_rectangle(to_, place.left, place.top, place.width(), place.height());
    cairo_fill(to_);
    cairo_pattern_destroy(colors);
}

void cell_painter_t::frame(const rect_t& area, color_t color, int32_t width) {
    app::frame(to_, on_screen(area), color, width);
}

void cell_painter_t::draw(const drawing_t& drawing, point_t corner) {
    paint_drawing(to_, drawing, {scaled(corner.x), scaled(corner.y)});
}

void cell_painter_t::draw(const picture_t& picture, const rect_t& room) {
    const rect_t place = on_screen(room);
    // An empty place could make the factor 0, which cairo refuses as a scale, and after such an
    // error the context draws nothing more.
    if (!picture.is_set() || place.is_empty())
        return;
    const extent_t size = picture.size();
    // The smaller factor lets both sides fit: 400 x 200 in a room of 100 x 100 gives 0.25, so 100
    // x 50 with 25 free above and below.
    draw_scaled(picture,
                place,
                std::min(static_cast<double>(place.width()) / size.width,
                         static_cast<double>(place.height()) / size.height));
}

void cell_painter_t::cover(const rect_t& area, const picture_t& picture) {
    const rect_t place = on_screen(area);
    if (!picture.is_set() || place.is_empty())
        return;
    const extent_t size = picture.size();
    // The larger factor leaves nothing bare: 400 x 200 on 100 x 100 gives 0.5, so 200 x 100, of
    // which the clip cuts 50 at the left and at the right.
    draw_scaled(picture,
                place,
                std::max(static_cast<double>(place.width()) / size.width,
                         static_cast<double>(place.height()) / size.height));
}

void cell_painter_t::draw_scaled(const picture_t& picture, const rect_t& place, double factor) {
    const extent_t size = picture.size();
    cairo_save(to_);
    cairo_rectangle(to_, place.left, place.top, place.width(), place.height());
    cairo_clip(to_);
    // Moves before it scales, so that the offset counts in pixels of the screen. It is negative
    // where the picture is larger than the place.
    cairo_translate(to_,
                    place.left + (place.width() - size.width * factor) / 2,
                    place.top + (place.height() - size.height * factor) / 2);
    cairo_scale(to_, factor, factor);
    gdk_cairo_set_source_pixbuf(to_, picture.pixbuf(), 0, 0);
    cairo_paint(to_);
    cairo_restore(to_);
}

// The caller has to release the result with g_object_unref(). It starts with the widget's font,
// which stays if the style names none.
PangoLayout* cell_painter_t::lay_out(const string_t& text, const text_style_t& style) const {
    PangoLayout* const layout = gtk_widget_create_pango_layout(widget_, valid_text(text).c_str());
    if (*style.font) {
        PangoFontDescription* const font = pango_font_description_from_string(style.font);
        pango_layout_set_font_description(layout, font);
        pango_font_description_free(font);
    }
    PangoAttrList* const look = pango_attr_list_new();
    if (style.is_bold)
        pango_attr_list_insert(look, pango_attr_weight_new(PANGO_WEIGHT_BOLD));
    if (style.is_underlined)
        pango_attr_list_insert(look, pango_attr_underline_new(PANGO_UNDERLINE_SINGLE));
    pango_layout_set_attributes(layout, look);
    // The layout holds a reference of its own, and the list owns the attributes put into it.
    pango_attr_list_unref(look);
    pango_layout_set_single_paragraph_mode(layout, !style.wraps); // whatever another computer has put into it
    return layout;
}

int32_t cell_painter_t::text_width(const string_t& text, const text_style_t& style) const {
    PangoLayout* const layout = lay_out(text, style);
    int32_t width = 0;
    pango_layout_get_pixel_size(layout, &width, nullptr);
    g_object_unref(layout);
    // Rounded up, so that a room of this width doesn't cut the text: 101 pixels at a scale of 1.5
    // are 67.3, and 68 are returned.
    return static_cast<int32_t>(std::ceil(width / ui_scale()));
}

void cell_painter_t::write(const string_t& text, const rect_t& room, const text_style_t& style) {
    const rect_t place = on_screen(room);
    if (place.is_empty())
        return;
    PangoLayout* const layout = lay_out(text, style);
    pango_layout_set_width(layout, place.width() * PANGO_SCALE);
    pango_layout_set_wrap(layout, PANGO_WRAP_WORD_CHAR);
    // To Pango, a height of 0 means a single line, and a positive one as many lines as fit, but at
    // least one. The "..." ends the last of them.
    pango_layout_set_height(layout, style.wraps ? place.height() * PANGO_SCALE : 0);
    pango_layout_set_ellipsize(layout, PANGO_ELLIPSIZE_END);
    pango_layout_set_alignment(layout,
                               style.align == 0   ? PANGO_ALIGN_LEFT
                               : style.align == 1 ? PANGO_ALIGN_RIGHT
                                                  : PANGO_ALIGN_CENTER);
    int32_t height = 0;
    pango_layout_get_pixel_size(layout, nullptr, &height);
    // The desktop's letters may be higher than a row, which would lack what lies below them, such as "_".
    double scale = 1;
    if (!style.wraps && height > place.height()) {
        scale = static_cast<double>(place.height()) / height;
        // A smaller line has room for more letters. If it is 25 high in a place of 20 x 100, the
        // scale is 0.8 and the layout may be 125 wide, which is 100 again once painted.
        pango_layout_set_width(layout, static_cast<int>(place.width() * PANGO_SCALE / scale));
        height = place.height();
    }
    cairo_save(to_);
    cairo_rectangle(to_, place.left, place.top, place.width(), place.height());
    cairo_clip(to_);
    set_color(to_, style.color);
    // Set before the scale, so this point is in pixels of the screen; cairo keeps it there when
    // the scale changes.
    cairo_move_to(to_, place.left, place.top + (place.height() - height) / 2);
    cairo_scale(to_, scale, scale);
    pango_cairo_show_layout(to_, layout);
    cairo_restore(to_);
    g_object_unref(layout);
}

} // namespace app
