#pragma once

#include <cstdint>
#include <vector>

#include "base/names.h"
#include "display/painter.h"

namespace app {

// Draws in a GL context. It is made with the context and given up with it, and whoever calls it has made the
// context current.
class gl_painter_t final : public painter_t {
public:
    void begin(extent_t area) override;
    void fill(const rect_t& area, color_t top, color_t bottom) override;
    std::unique_ptr<painting_t> keep(const ref_ptr<remote_picture_t>& picture) override;
    std::unique_ptr<painting_t> keep(const surface_t& image) override;

private:
    class texture_t;
    std::vector<uint32_t> unused_; // textures that went while the context wasn't current
};

} // namespace app
