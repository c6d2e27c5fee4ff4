#include "app/screen_claim.h"

#include <X11/Xlib.h>

namespace app {

screen_claim_t::screen_claim_t(x_dispatcher_t& x11, callable_t<void()> lost)
    : x11_(x11), lost_(std::move(lost)) {
    x11_.send([this] {
        Display* const display = x11_.display();
        x11_.add_handler(SelectionClear, {this, &screen_claim_t::on_event});
        window_ = XCreateSimpleWindow(display, x11_.root_window(), 0, 0, 1, 1, 0, 0, 0);
        XSetSelectionOwner(display, XInternAtom(display, "_KELVANE_BACKEND", False), window_, CurrentTime);
        XFlush(display);
    });
}

screen_claim_t::~screen_claim_t() {
    x11_.send([this] {
        x11_.remove_handler(SelectionClear, this);
        XDestroyWindow(x11_.display(), window_);
    });
}

void screen_claim_t::on_event(XEvent& event) {
    if (event.xselectionclear.window == window_)
        lost_();
}

} // namespace app
