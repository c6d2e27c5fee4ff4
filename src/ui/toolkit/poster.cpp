#include "ui/toolkit/poster.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

poster_t::poster_t(child_t content, callable_t<void()> clicked) : control_t(keys_t::space_and_return) {
    set_content(std::move(content));
    on_click(std::move(clicked));
    show_hand();
}

void poster_t::set_background(color_t color) {
    color_ = color;
    picture_ = fitted_ = {};
    redraw();
}

void poster_t::set_background(const picture_t& picture) {
    picture_ = picture;
    fitted_ = {};
    redraw();
}

void poster_t::draw(cairo_t* to, extent_t size) {
    if (picture_.is_set()) {
        if (!fitted_.is_set() || fitted_.size() != size)
            fitted_ = picture_.scaled(size);
        gdk_cairo_set_source_pixbuf(to, fitted_.pixbuf(), 0, 0);
        cairo_paint(to);
    } else {
        fill(to, rect_t(size), color_);
    }
    frame(to, rect_t(size), is_focused() ? strong_blue : line_grey);
    if (is_focused()) { // which shows on any picture
        rect_t inner(size);
        inner.inflate(-scaled(1));
        frame(to, inner, white, 2);
    }
}

closing_cross_t::closing_cross_t(callable_t<void()> clicked) : control_t(keys_t::space_and_return) {
    set_size({16, 16});
    on_click(std::move(clicked));
}

void closing_cross_t::draw(cairo_t* to, extent_t size) {
    const color_t color = is_hovered() ? alert_red : is_focused() ? strong_blue : dark_grey;
    fill(to, rect_t(size), color_t{255, 255, 255, 160}); // it may stand on any picture
    paint_drawing(to, {"cross", 16, color}, {(size.width - scaled(16)) / 2, (size.height - scaled(16)) / 2});
}

} // namespace app
