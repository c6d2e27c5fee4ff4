#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// How much of something is done: a column that grows.
class progress_bar_t : public widget_t {
public:
    progress_bar_t();
    void set_value(uint32_t percent); // 100 at the most

private:
    bool on_expose(GdkEventExpose* event);

    uint32_t percent_ = 0;
};

// Turns while something takes unknown time.
class spinner_t : public widget_t {
public:
    spinner_t();
};

} // namespace app
