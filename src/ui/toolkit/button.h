#pragma once

#include "ui/toolkit/image.h"
#include "ui/toolkit/toggle.h"

namespace app {

struct button_style_t {
    drawing_t drawing = {};     // before the text
    drawing_t end_drawing = {}; // behind it
    color_t text = black;
    color_t fill = white;
    color_t hovered = light_blue;
    color_t pressed = light_blue;
    bool has_outline = true;
    bool stays_down = false; // after a click, until the next
    bool is_bold = false;
    float align = 0.5; // of drawings and text: 0 is left, 1 right
    int32_t border = 5;
    extent_t size = {-1, 30};
};

// For the buttons that matter: button_t accept_{tr("..."), {this, &panel_t::accept}, filled(accept_green)};
constexpr button_style_t filled(color_t fill, extent_t size = {-1, 30}, color_t text = white) {
    return {.text = text, .fill = fill, .pressed = strong_blue, .has_outline = false, .size = size};
}
constexpr button_style_t quiet(extent_t size) { // beside them
    return {.fill = quiet_grey, .has_outline = false, .size = size};
}
constexpr button_style_t staying = {.fill = rgb(231, 232, 229), .has_outline = false, .stays_down = true};

// The flat button of all windows. The left mouse button, Return and space click it.
class button_t : public toggle_t {
public:
    explicit button_t(const string_t& text, callable_t<void()> clicked = {},
                      const button_style_t& style = {});
    // One of several that exclude each other.
    button_t(const string_t& text, const radio_group_t& group, callable_t<void()> clicked = {},
             const button_style_t& style = staying);
    void set_text(const string_t& text);
    void set_style(const button_style_t& style); // its colours and drawings

private:
    button_t(const radio_group_t* group, const string_t& text, const button_style_t& style);
    void on_look_changed() override;
    void draw(cairo_t* to, extent_t size) override;

    button_style_t style_;
    image_t image_;
    label_t label_;
    image_t end_image_;
};
inline std::unique_ptr<button_t> button(const string_t& text, callable_t<void()> clicked,
                                        const button_style_t& style = {}) {
    return std::make_unique<button_t>(text, std::move(clicked), style);
}

} // namespace app
