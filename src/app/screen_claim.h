#pragma once

#include "display/x_dispatcher.h"

namespace app {

// The newest backend at a screen has it: by an X selection, so it doesn't matter whose service has started
// them.
class screen_claim_t {
public:
    screen_claim_t(x_dispatcher_t& x11, callable_t<void()> lost); // to a newer one. It is called on "x11"
    ~screen_claim_t();
    screen_claim_t(const screen_claim_t&) = delete;
    screen_claim_t& operator=(const screen_claim_t&) = delete;

private:
    void on_event(_XEvent& event);

    x_dispatcher_t& x11_;
    const callable_t<void()> lost_;
    unsigned long window_ = 0; // which holds the selection
};

} // namespace app
