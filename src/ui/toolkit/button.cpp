/*
 * Builds a button from a row of drawing, text and second drawing, and paints the surface behind
 * them. The state comes from toggle_t: on_look_changed() turns it into colours for the contents,
 * draw() into fill and frame. Both read style_, so set_style() stores it before it calls for
 * either.
 */
#include "ui/toolkit/button.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

button_t::button_t(const radio_group_t* group, const string_t& text, const button_style_t& style)
    : toggle_t(keys_t::space_and_return, buttons_t::left, style.stays_down, group),
      label_(text, {.is_bold = style.is_bold}) {
    // The usual height of 30 less two borders of 5 leaves 20 for the empty gap in the row. As
    // set_size() leaves the height open, larger letters can exceed that. A height of -1 would give
    // -11, hence the limit.
    const int32_t least = style.size.height - 2 * style.border; // or more, for larger letters
    auto content =
        row({.spacing = 5}, gap({0, std::max(least, -1)}), image_, label_, end_image_, gap({0, -1}));
    set_content(column({.border = style.border}, grow(aligned(style.align, 0.5, std::move(content)))));
    set_size({style.size.width, -1});
    set_text(text);
    set_style(style);
}

button_t::button_t(const string_t& text, callable_t<void()> clicked, const button_style_t& style)
    : button_t(nullptr, text, style) {
    on_click(std::move(clicked));
}

button_t::button_t(const string_t& text, const radio_group_t& group, callable_t<void()> clicked,
                   const button_style_t& style)
    : button_t(&group, text, style) {
    on_click(std::move(clicked));
}

void button_t::set_text(const string_t& text) {
    label_.set_text(text);
    label_.set_visible(!text.is_empty());
}

// Bold letters, alignment, border, size and staying down are read by the constructor only, so a
// later style doesn't change them.
void button_t::set_style(const button_style_t& style) {
    style_ = style;
    on_look_changed();
    redraw();
}

void button_t::on_look_changed() {
    const bool is_plain = is_enabled() && !is_on();
    const color_t text = is_plain ? style_.text : is_enabled() ? white : disabled_grey;
    label_.set_color(text);
    // Takes the drawing as a copy: another colour for a disabled or switched-on button leaves
    // style_ as it is, and the drawing's own returns with the plain state.
    const auto show = [&](image_t& image, drawing_t drawing) {
        if (!is_plain)
            drawing.color = text;
        image.set(drawing);
        image.set_visible(static_cast<bool>(drawing));
    };
    show(image_, style_.drawing);
    show(end_image_, style_.end_drawing);
}

void button_t::draw(cairo_t* to, extent_t size) {
    const bool is_flat = style_.has_outline && !is_hovered() && !is_on();
    // The first match wins, so a disabled button is grey whatever else holds, and a pressed one
    // shows that even while it is on.
    fill(to,
         rect_t(size),
         !is_enabled()  ? page_grey
         : is_pressed() ? style_.pressed
         : is_on()      ? style_.hovered
         : is_hovered() ? style_.hovered
                        : style_.fill);
    if (is_flat && is_enabled())
        frame(to, rect_t(size), is_focused() ? strong_blue : color_t::grey(200, 255), 2);
    if (!style_.has_outline && is_focused()) {
        // Without an outline, the focus is a frame 3 pixels inside the edge at 96 dpi, in the
        // colour of the text to stand out from the fill.
        rect_t inner(size);
        inner.inflate(-scaled(3));
        frame(to, inner, is_on() ? white : style_.text);
    }
}

} // namespace app
