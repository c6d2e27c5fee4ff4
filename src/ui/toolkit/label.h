#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// How a text looks. No text is ever markup, so a name that somebody else chose can't pose as the program.
struct text_style_t {
    const char* font = ""; // "DejaVu Sans Light 18"; "" is that of the desktop
    color_t color = black; // grey while the label is disabled
    bool is_bold = false;
    bool is_underlined = false;
    bool wraps = false;  // into the width that it gets
    bool is_cut = false; // shows "..." where there is too little room
    float align = 0;     // 0 is left, 1 right
};
constexpr text_style_t heading = {.font = "DejaVu Sans Light 18", .wraps = true};
constexpr text_style_t wrapped = {.wraps = true};

class label_t : public widget_t {
public:
    explicit label_t(const string_t& text = {}, const text_style_t& style = {});
    void set_text(const string_t& text);
    string_t text() const;
    void set_color(color_t color);
    void describe(const widget_t& field); // to screen readers: what the field is for

private:
    bool on_expose(GdkEventExpose* event);
    void on_size_request(GtkRequisition* needed);
    void on_size_allocate(GdkRectangle* place);

    text_style_t style_;
    int32_t width_ = 0; // that a text to wrap or cut has got
};
inline std::unique_ptr<label_t> label(const string_t& text, const text_style_t& style = {}) {
    return std::make_unique<label_t>(text, style);
}

} // namespace app
