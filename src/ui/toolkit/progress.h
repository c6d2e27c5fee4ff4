#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// How much of something is done, or how strong it is.
class progress_bar_t : public widget_t {
public:
    enum class direction_t { right, up };
    explicit progress_bar_t(direction_t direction = direction_t::right, color_t color = light_blue);
    uint32_t value() const { return percent_; }
    void set_value(uint32_t percent); // 100 at the most
    void set_color(color_t color);

private:
    bool on_expose(GdkEventExpose* event);

    const direction_t direction_;
    color_t color_;
    uint32_t percent_ = 0;
};

// Turns while something takes unknown time.
class spinner_t : public widget_t {
public:
    explicit spinner_t(int32_t size = 25);
};

} // namespace app
