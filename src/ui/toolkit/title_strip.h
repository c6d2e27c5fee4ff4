#pragma once

#include <optional>

#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/window.h"

namespace app {

// The title of a window where no window manager draws one, as on a login screen: the window moves with it.
class title_strip_t : public container_t {
public:
    title_strip_t(window_t& window, callable_t<void()> minimize, callable_t<void()> close);

private:
    bool on_press(GdkEventButton* event);
    bool on_release(GdkEventButton* event);
    bool on_motion(GdkEventMotion* event);

    window_t& window_;
    std::optional<point_t> grip_; // where it is held, from the window's corner
};

} // namespace app
