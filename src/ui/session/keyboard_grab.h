#pragma once

#include <cstdint>
#include <set>

#include "ui/toolkit/widget.h"

namespace app {

// While the user holds a key over the remote screen, his own desktop may not take it: so Alt + Tab changes
// windows over there.
class keyboard_grab_t {
public:
    explicit keyboard_grab_t(const widget_t& view) : view_(view) {}
    ~keyboard_grab_t() { release(); }

    void on_key(uint16_t keycode, bool is_down, bool is_wanted);
    void release(); // whatever is still down

private:
    const widget_t& view_;
    std::set<uint16_t> down_;
    bool is_held_ = false;
};

} // namespace app
