#pragma once

#include "ui/toolkit/control.h"
#include "ui/toolkit/window.h"

namespace app {

// A small window without a border, which goes away by Escape, or when the user turns to something else.
class popup_t : public window_t {
public:
    popup_t();
    explicit popup_t(child_t content) : popup_t() { set_content(std::move(content)); }

    void show_under(const widget_t& anchor, extent_t room = {}); // that much, where the content may grow

    // Whether the click that the button handles has already closed it, by taking its focus: then it isn't
    // meant to open it again, however long the user holds the button and however late the program gets to it.
    bool is_closed_by(const control_t& button) const;

private:
    void on_focus_change(bool has_it);
    bool on_key_press(GdkEventKey* event);

    int64_t shown_at_us_ = 0;
    std::optional<uint32_t> left_at_; // by the X server's clock
};

// A field in a colour, to click.
class color_swatch_t : public control_t {
public:
    explicit color_swatch_t(color_t color, callable_t<void()> clicked = {});
    color_t color() const { return color_; }
    void set_color(color_t color);

private:
    void draw(cairo_t* to, extent_t size) override;

    color_t color_;
};

// Shows one colour, and offers sixteen others when it is clicked.
class color_choice_t : public color_swatch_t {
public:
    color_choice_t(color_t color, callable_t<void(color_t)> chosen);

private:
    void click() override;
    void choose(color_t color);

    const callable_t<void(color_t)> chosen_;
    popup_t colors_;
};

} // namespace app
