#include "ui/toolkit/menu_field.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"

namespace app {

menu_field_t::menu_field_t(const menu_field_style_t& style, callable_t<std::vector<menu_item_t>()> items)
    : control_t(keys_t::space_and_return), items_(std::move(items)), label_("", {.is_cut = true}) {
    auto content = row({.spacing = 5, .border = 5}, centered(image_), grow(label_));
    if (style.has_arrow)
        content->add(centered(image({"chevron_down", 12})));
    label_.set_size({20, -1}); // the field decides how much of it shows
    set_content(std::move(content));
    set_size(style.size);
    set_tooltip(style.tooltip);
    show(style.drawing, {});
}

void menu_field_t::show(const drawing_t& drawing, const string_t& text) {
    image_.set(drawing);
    image_.set_visible(static_cast<bool>(drawing));
    label_.set_text(text);
    label_.set_visible(!text.is_empty());
}

void menu_field_t::click() {
    menu_ = std::make_unique<menu_t>(items_());
    menu_->show_under(*this);
}

void menu_field_t::draw(cairo_t* to, extent_t size) {
    if (is_hovered())
        fill(to, rect_t(size), rgb(210, 210, 210));
    if (is_focused())
        frame(to, rect_t(size), strong_blue);
}

} // namespace app
