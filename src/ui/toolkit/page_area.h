#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// A scroll area that hears of clicks beside all that it holds, by which one turns away from what is selected.
class page_area_t final : public scroll_area_t {
public:
    page_area_t(child_t content, callable_t<void()> clicked);

private:
    bool on_press(GdkEventButton* event);

    const callable_t<void()> clicked_;
};

} // namespace app
