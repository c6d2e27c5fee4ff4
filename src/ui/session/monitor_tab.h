#pragma once

#include "ui/toolkit/toggle.h"

namespace app {

// One of the other computer's monitors, by its number. It is on while that is seen, and has a dot while the
// other user works there.
class monitor_tab_t : public toggle_t {
public:
    monitor_tab_t(uint32_t index, callable_t<void()> clicked);
    void set_active(bool on);

private:
    bool is_filled() const { return is_hovered() ? is_pressed() && !is_on() : is_on(); }
    void on_look_changed() override;
    void draw(cairo_t* to, extent_t size) override;

    label_t label_;
    bool is_active_ = false;
};

} // namespace app
