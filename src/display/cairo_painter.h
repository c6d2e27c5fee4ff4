#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/names.h"
#include "display/painter.h"

using cairo_t = struct _cairo;
using cairo_surface_t = struct _cairo_surface;

namespace app {

// Draws with the processor, where there is no GL or where it would do the same with more work. It keeps the
// last frame, and compares what the next one consists of: only what differs is drawn and sent to the X
// server.
class cairo_painter_t final : public painter_t {
public:
    void begin(extent_t area) override;
    void fill(const rect_t& area, color_t top, color_t bottom) override;
    std::unique_ptr<painting_t> keep(const ref_ptr<remote_picture_t>& picture) override;
    std::unique_ptr<painting_t> keep(const surface_t& image) override;

    // Shows the frame in a window, of which these parts have been lost. Raises an exception when it can't.
    void present(cairo_t* window, std::span<const rect_t> lost);

private:
    class kept_t;
    struct item_t { // a filled area, or something kept
        rect_t place;
        color_t top, bottom;
        ref_ptr<remote_picture_t> picture;
        surface_t image;

        bool looks_like(const item_t& other) const;
        void draw(cairo_t* to, const surface_t& pixels) const;
    };
    struct free_surface_t {
        void operator()(cairo_surface_t* surface) const;
    };

    void show(cairo_t* window, std::span<const rect_t> lost, const surface_t& pixels,
              const block_map_t& changed);

    extent_t size_;
    std::vector<item_t> items_; // from back to front
    std::vector<item_t> shown_; // those of the last frame
    std::unique_ptr<cairo_surface_t, free_surface_t> frame_;
};

} // namespace app
