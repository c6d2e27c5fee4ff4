#pragma once

#include "ui/toolkit/control.h"
#include "ui/toolkit/image.h"
#include "ui/toolkit/menu.h"

namespace app {

struct menu_field_style_t {
    drawing_t drawing = {};
    string_t tooltip = {};
    bool has_arrow = true;
    extent_t size = {-1, 30}; // a longer text is cut
};

// Shows what is chosen, and opens a menu with all that can be:
//
//   menu_field_t order_{{.tooltip = tr("...")}, {this, &bar_t::orders}};      asked each time that it opens
//   order_.show({"sort_down"}, {});
class menu_field_t : public control_t {
public:
    menu_field_t(const menu_field_style_t& style, callable_t<std::vector<menu_item_t>()> items);
    void show(const drawing_t& drawing, const string_t& text);
    void click() override;

private:
    void draw(cairo_t* to, extent_t size) override;

    const callable_t<std::vector<menu_item_t>()> items_;
    image_t image_;
    label_t label_;
    std::unique_ptr<menu_t> menu_;
};

} // namespace app
