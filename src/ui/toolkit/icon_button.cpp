#include "ui/toolkit/icon_button.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

icon_button_t::icon_button_t(const icon_button_style_t& style, const radio_group_t* group)
    : toggle_t(keys_t::space_and_return, buttons_t::left, style.stays_on, group) {
    set_style(style);
}

icon_button_t::icon_button_t(const icon_button_style_t& style, callable_t<void()> clicked)
    : icon_button_t(style, nullptr) {
    on_click(std::move(clicked));
}

icon_button_t::icon_button_t(const icon_button_style_t& style, const radio_group_t& group,
                             callable_t<void()> clicked)
    : icon_button_t(style, &group) {
    on_click(std::move(clicked));
}

void icon_button_t::set_style(const icon_button_style_t& style) {
    style_ = style;
    const int32_t side = style.drawing.size + 2 * style.border;
    set_size({side, side});
    redraw();
}

void icon_button_t::show_badge(bool on) {
    has_badge_ = on;
    redraw();
}

void icon_button_t::draw(cairo_t* to, extent_t size) {
    const bool is_down = is_pressed() || is_on();
    const color_t over = is_hovered() && !is_pressed() ? style_.hovered_background : color_t();
    const color_t down = is_down ? style_.pressed_background : color_t();
    fill(to, rect_t(size), !over.is_transparent() ? over : !down.is_transparent() ? down : style_.background);

    if (is_focused())
        frame(to, rect_t(size), strong_blue);

    drawing_t drawing = style_.drawing;
    if (!is_enabled())
        drawing.color.alpha = 80;
    else if (is_down || is_hovered())
        drawing.color = is_down ? style_.pressed : style_.hovered;
    const int32_t side = scaled(drawing.size);
    const int32_t badge = scaled(style_.badge.size);
    const point_t corner = {(size.width - side) / 2, (size.height - side) / 2};
    paint_drawing(to, drawing, corner);
    if (has_badge_ && style_.badge)
        paint_drawing(to, style_.badge, corner + point_t{side - badge / 2, -badge / 2});
}

} // namespace app
