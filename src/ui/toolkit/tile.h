#pragma once

#include "ui/toolkit/control.h"
#include "ui/toolkit/image.h"

namespace app {

// A large answer to choose: a drawing, a title and what it means.
class choice_tile_t : public control_t {
public:
    choice_tile_t(const drawing_t& drawing, const string_t& title, const string_t& description,
                  callable_t<void()> clicked);

private:
    void on_look_changed() override;
    void draw(cairo_t* to, extent_t size) override;

    const drawing_t drawing_;
    image_t image_;
    label_t title_;
    label_t description_;
};

// A line of facts: a drawing, a name and a value. It may have two states, each with its own drawing and
// colour.
struct info_row_style_t {
    drawing_t on = {};
    drawing_t off = {};
    color_t on_color = black; // of the name
    color_t off_color = black;
    int32_t indent = 0;
    int32_t name_width = 210;
    int32_t gap = 24;
    int32_t value_width = 640;
    color_t value_color = black;
};
class info_row_t : public row_t {
public:
    explicit info_row_t(const info_row_style_t& style, const string_t& name = {}, const string_t& value = {});
    void set_on(bool on); // begins with false
    void set_name(const string_t& name) { name_.set_text(name); }

private:
    const info_row_style_t style_;
    image_t image_;
    label_t name_;
    label_t value_;
};

} // namespace app
