#pragma once

#include "ui/toolkit/toggle.h"

namespace app {

struct icon_button_style_t {
    drawing_t drawing = {};
    color_t hovered = strong_blue; // of the drawing
    color_t pressed = strong_blue; // also while it is on
    color_t background = {};
    color_t hovered_background = {};
    color_t pressed_background = {};
    drawing_t badge = {}; // at the drawing's corner, while it is shown
    bool stays_on = false;
    int32_t border = 5; // around the drawing
};
// As tools stand in a strip.
constexpr icon_button_style_t tool(const char* name) {
    return {.drawing = {name, 16},
            .background = strip_grey,
            .hovered_background = color_t::grey(164, 255),
            .pressed_background = color_t::grey(187, 255),
            .border = 4};
}

// A drawing to click, without text or frame. Its tooltip says what it does.
class icon_button_t : public toggle_t {
public:
    explicit icon_button_t(const icon_button_style_t& style, callable_t<void()> clicked = {});
    // One of several that exclude each other.
    icon_button_t(const icon_button_style_t& style, const radio_group_t& group,
                  callable_t<void()> clicked = {});
    void set_style(const icon_button_style_t& style);
    void show_badge(bool on);

private:
    icon_button_t(const icon_button_style_t& style, const radio_group_t* group);
    void draw(cairo_t* to, extent_t size) override;

    icon_button_style_t style_;
    bool has_badge_ = false;
};

} // namespace app
