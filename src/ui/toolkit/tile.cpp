#include "ui/toolkit/tile.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"

namespace app {

choice_tile_t::choice_tile_t(const drawing_t& drawing, const string_t& title, const string_t& description,
                             callable_t<void()> clicked)
    : control_t(keys_t::space_and_return, buttons_t::any), drawing_(drawing), image_(drawing), title_(title),
      description_(description, {.font = "DejaVu Sans 10", .wraps = true}) {
    set_content(row({.spacing = 5, .border = 5},
                    aligned(0, 0, image_),
                    grow(column({.spacing = 5}, title_, description_))));
    on_click(std::move(clicked));
}

void choice_tile_t::on_look_changed() {
    const color_t text = is_hovered() ? white : black;
    title_.set_color(text);
    description_.set_color(text);
    drawing_t drawing = drawing_;
    if (is_hovered())
        drawing.color = white;
    image_.set(drawing);
}

void choice_tile_t::draw(cairo_t* to, extent_t size) {
    fill(to, rect_t(size), is_pressed() ? strong_blue : is_hovered() ? light_blue : white);
    if (is_focused() || !is_hovered())
        frame(to, rect_t(size), is_focused() ? strong_blue : color_t::grey(200, 255), 2);
}

info_row_t::info_row_t(const info_row_style_t& style, const string_t& name, const string_t& value)
    : row_t({.border = 3}), style_(style), name_(name, wrapped),
      value_(value, {.color = style.value_color, .wraps = true}) {
    name_.set_size({style.name_width, -1});
    value_.set_size({style.value_width, -1});
    add(image_, gap({style.indent, -1}), name_, gap({style.gap, -1}), value_);
    set_on(false);
}

void info_row_t::set_on(bool on) {
    image_.set(on ? style_.on : style_.off);
    name_.set_color(on ? style_.on_color : style_.off_color);
}

} // namespace app
