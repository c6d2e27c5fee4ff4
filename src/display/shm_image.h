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

    // Has the server write a part of a window, which shows the picture from `corner` on. Its rows follow each
    // other without a gap, from the start of the part's first row: one as wide as the picture is where it
    // belongs.
    void request(xcb_window_t window, point_t corner, const rect_t& part);
    surface_t packed(const rect_t& part); // as it was written; valid as long as the image
    // Returns when all parts are there. Raises x11_exception_t when the server refuses one, as when the
    // window has become smaller.
    void wait();

private:
    xcb_connection_t* const connection_;
    surface_t surface_;
    uint32_t segment_ = 0;
    std::vector<xcb_shm_get_image_cookie_t> requests_;
};

} // namespace app
