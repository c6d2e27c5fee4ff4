#pragma once

#include "display/surface.h"

// The last one: its macros have short names.
#include <X11/Xutil.h>

namespace app {

// In the corner of a window, without waiting for the X server.
inline void show_frame(Display* x11, Window window, surface_t& frame) {
    XImage* const image = XCreateImage(x11,
                                       DefaultVisual(x11, 0),
                                       24,
                                       ZPixmap,
                                       0,
                                       reinterpret_cast<char*>(frame.row(0)),
                                       static_cast<unsigned>(frame.width()),
                                       static_cast<unsigned>(frame.height()),
                                       32,
                                       frame.stride());
    XPutImage(x11,
              window,
              DefaultGC(x11, 0),
              image,
              0,
              0,
              0,
              0,
              static_cast<unsigned>(frame.width()),
              static_cast<unsigned>(frame.height()));
    XFlush(x11);
    image->data = nullptr;
    XDestroyImage(image);
}

} // namespace app
