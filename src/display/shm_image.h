#pragma once

#include <xcb/shm.h>

#include <vector>

#include "base/names.h"
#include "display/surface.h"

namespace app {

// A picture that the X server writes into memory which both share (MIT-SHM). The memory has no name: no other
// user reaches it, and it goes with the last process that has it, however that ends.
class shm_image_t {
public:
    // Raises x11_exception_t where the server doesn't take it. The connection outlives the image, but the
    // surface may outlive both.
    shm_image_t(xcb_connection_t* connection, extent_t size, pixel_format_t format);
    ~shm_image_t();
    shm_image_t(const shm_image_t&) = delete;
    shm_image_t& operator=(const shm_image_t&) = delete;

    const surface_t& surface() const { return surface_; }
    surface_t& surface() { return surface_; }

    // Has the server write a part of a window, which shows the picture from `corner` on, to its place. The
    // part is as wide as the picture: the server leaves no gap between rows.
    void request(xcb_window_t window, point_t corner, const rect_t& part);
    // The same for any part, whose pixels are the result. Only for an image that is used for nothing else,
    // and until the first such request after the next wait. Parts that don't overlap have room together.
    surface_t request_packed(xcb_window_t window, point_t corner, const rect_t& part);
    // Returns when all parts are there. Raises x11_exception_t when the server refuses one, as when the
    // window has become smaller.
    void wait();

private:
    void request(xcb_window_t window, const rect_t& area, uint32_t offset);

    xcb_connection_t* const connection_;
    surface_t surface_;
    uint32_t segment_ = 0;
    uint32_t packed_end_ = 0; // memory that was used before is quicker than any other
    std::vector<xcb_shm_get_image_cookie_t> requests_;
};

} // namespace app
