#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "ui/toolkit/timer.h"
#include "ui/toolkit/widget.h"

namespace app {

// While the user holds a key over the remote screen, his own desktop may not take it: so Alt + Tab changes
// windows over there.
class keyboard_grab_t {
public:
    explicit keyboard_grab_t(const widget_t& view) : view_(view) {}
    ~keyboard_grab_t();

    void on_key(uint16_t keycode, bool is_down, bool is_wanted);
    void release(); // whatever is still down

    // His desktop waits for some keys to go down, such as Super for its menu, and would get them first. While
    // this is on, the view does. Keys that no other computer knows, such as those for the volume, stay his.
    void take_first_keys(bool on);

private:
    bool grab_first_keys(); // false: others have some of them
    void take_again();

    const widget_t& view_;
    std::set<uint16_t> down_;
    bool is_held_ = false;
    std::vector<uint8_t> first_keys_; // that are taken
    bool takes_again_ = false;        // soon
    ui_timer_t again_{{this, &keyboard_grab_t::take_again}};
};

} // namespace app
