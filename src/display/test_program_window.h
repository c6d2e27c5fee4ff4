#pragma once

#include <gtest/gtest.h> // before Xlib, whose macros spoil it

#include <X11/Xlib.h>

#include <optional>

#include "base/test_desktop.h"

#undef None // Xlib's macros spoil names that tests use
#undef Bool

// For tests only.
namespace app {

// A window of some program, which fills it with a colour and counts the clicks that it gets.
class test_program_window_t {
public:
    test_program_window_t(const test_desktop_t& desktop, const rect_t& place, uint32_t color)
        : display_(XOpenDisplay(desktop.display().c_str())) {
        window_ = XCreateSimpleWindow(display_,
                                      DefaultRootWindow(display_),
                                      place.left,
                                      place.top,
                                      static_cast<unsigned>(place.width()),
                                      static_cast<unsigned>(place.height()),
                                      0,
                                      0,
                                      color);
        XSelectInput(display_, window_, ButtonPressMask | StructureNotifyMask);
        XMapWindow(display_, window_);
        for (XEvent event; XNextEvent(display_, &event), event.type != MapNotify;) {
        }
    }
    ~test_program_window_t() { XCloseDisplay(display_); }

    unsigned long id() const { return window_; }
    void move_to(point_t corner) {
        XMoveWindow(display_, window_, corner.x, corner.y);
        XSync(display_, False);
    }
    void become_icon() { // as with window managers that keep it mapped, below all others
        const Atom state = XInternAtom(display_, "WM_STATE", False);
        constexpr long iconic[] = {3, 0};
        XChangeProperty(display_,
                        window_,
                        state,
                        state,
                        32,
                        PropModeReplace,
                        reinterpret_cast<const unsigned char*>(iconic),
                        2);
        XLowerWindow(display_, window_);
        XSync(display_, False);
    }
    // Where each click since the last call was, in the window.
    std::vector<point_t> clicks() {
        XSync(display_, False);
        std::vector<point_t> places;
        for (XEvent event; XCheckTypedEvent(display_, ButtonPress, &event);)
            places.push_back({event.xbutton.x, event.xbutton.y});
        return places;
    }

private:
    Display* const display_;
    Window window_ = 0;
};

} // namespace app
