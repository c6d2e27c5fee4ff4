#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "base/containers/ref_ptr.h"
#include "base/names.h"
#include "base/system/color.h"
#include "base/system/geometry.h"
#include "display/surface.h"

namespace app {

// Draws in a GL context. It is made with the context and given up with it, and whoever calls it has made the
// context current. Points are counted from the top left corner, in pixels.
class gl_painter_t : public ref_object_t {
public:
    void begin(extent_t area); // a new frame
    void fill(const rect_t& area, color_t color) { fill(area, color, color); }
    void fill(const rect_t& area, color_t top, color_t bottom); // from one colour to the other

private:
    friend class gl_texture_t;
    std::vector<uint32_t> unused_; // textures that went while the context wasn't current
};

// A picture in a GL context. It may go at any time, also after the context.
class gl_texture_t {
public:
    gl_texture_t() = default;
    gl_texture_t(const ref_ptr<gl_painter_t>& painter,
                 extent_t size); // shows nothing where that is too large
    gl_texture_t(gl_texture_t&& other) noexcept { *this = std::move(other); }
    gl_texture_t& operator=(gl_texture_t&& other) noexcept;
    ~gl_texture_t();

    bool belongs_to(const gl_painter_t& painter) const { return painter_ == &painter; }
    // Copies these parts of a surface of the same size, of the format x8r8g8b8.
    void upload(const surface_t& from, std::span<const rect_t> parts);

    enum class alpha_t {
        ignored,
        multiplied, // the colours are multiplied by it already
    };
    void draw(const rect_t& place, alpha_t alpha);

private:
    ref_ptr<gl_painter_t> painter_;
    uint32_t number_ = 0;
    extent_t size_;
    bool has_smaller_ones_ = false; // for places less than half as large
};

} // namespace app
