#pragma once

#include <cstdint>
#include <vector>

#include "base/names.h"
#include "base/system/geometry.h"
#include "display/overlay_screen.h"

struct _cairo_surface;
struct _XGC;

namespace app {

// A window over all others, for what people shall see on this desktop without noticing a window: an arrow, a
// drawing, a frame. It never takes input: every click lands in the program below. It covers only its shape,
// and none of the windows that the screen keeps clear.
//
//   overlay_window_t arrow(screen, {.name = "arrow", .opacity_percent = 70}, place);
//   arrow.set_picture_size(place.extent());
//   arrow.paint(image);
//   arrow.set_shape(opaque_parts(image));
//   arrow.show(true);
//
// Everything here is for the screen's thread.
class overlay_window_t {
public:
    struct look_t {
        const char* name;
        uint32_t opacity_percent = 100; // of the whole window, while a compositing manager runs
        bool has_alpha = false;         // each pixel has its own opacity. Without such a manager it is black
        int32_t level = 0;              // higher ones lie above
    };

    // Hidden, and without a shape. Raises x11_exception_t where the server can't have it.
    overlay_window_t(overlay_screen_t& screen, const look_t& look, const rect_t& place);
    ~overlay_window_t();
    overlay_window_t(const overlay_window_t&) = delete;
    overlay_window_t& operator=(const overlay_window_t&) = delete;

    void show(bool on);
    void set_place(const rect_t& place); // on the X screen
    void move_to(point_t corner) { set_place({corner, place_.extent()}); }
    void set_shape(std::vector<rect_t> parts);

    // What it shows is kept by the X server, which repeats it where it is smaller than the window. At first
    // it is transparent, or black.
    void set_picture_size(extent_t size);
    void paint(_cairo_surface* image, point_t at = {}); // replaces what was there
    // Returns once the X server has done all that it has been asked so far. Who paints again and again waits
    // for it, so that nobody else has to wait for long.
    void wait_until_painted() const;

private:
    friend class overlay_screen_t;
    void apply_shape();
    void free_picture();

    overlay_screen_t& screen_;
    x_dispatcher_t& x11_;
    const int32_t level_;
    rect_t place_;
    std::vector<rect_t> shape_;
    bool is_shown_ = false;
    int depth_ = 0;
    void* visual_ = nullptr;
    unsigned long colormap_ = 0; // its own; 0 where it has the screen's
    unsigned long window_ = 0;
    unsigned long pixmap_ = 0;
    unsigned long picture_ = 0; // the pixmap, for painting
    _XGC* context_ = nullptr;   // the same, where an image's pixels are the pixmap's
    extent_t picture_size_;
};

// The pixels of an image that are at least half opaque.
std::vector<rect_t> opaque_parts(_cairo_surface* image);

} // namespace app
