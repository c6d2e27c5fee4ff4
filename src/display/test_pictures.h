#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>

#include "display/surface.h"

// Pictures for tests. Their pixels are random, so that no two places look alike.
namespace app {

inline void draw_noise(surface_t& surface, const rect_t& area, std::mt19937& random) {
    const size_t length = static_cast<size_t>(area.width()) * bytes_per_pixel(surface.format());
    uint64_t state = random() | 1u; // a xorshift generator: quick under every sanitizer
    for (int32_t y = area.top; y < area.bottom; ++y) {
        uint8_t* row = surface.pixel(area.left, y);
        for (size_t i = 0; i < length; i += sizeof(state)) {
            state ^= state << 13;
            state ^= state >> 7;
            state ^= state << 17;
            std::memcpy(row + i, &state, std::min(sizeof(state), length - i));
        }
    }
}

inline surface_t noise_surface(extent_t size, pixel_format_t format = pixel_format_t::x8r8g8b8,
                               uint32_t seed = 1) {
    surface_t surface(size, format);
    std::mt19937 random(seed);
    draw_noise(surface, rect_t(size), random);
    return surface;
}

inline surface_t copy_of(const surface_t& surface) { // with pixels of its own
    surface_t copy(surface.size(), surface.format());
    copy.copy_pixels(surface);
    return copy;
}

// Without the byte of a pixel that means nothing.
inline bool equal_pixels(const surface_t& a, const surface_t& b) {
    if (!a.has_shape_of(b))
        return false;
    const size_t length = static_cast<size_t>(a.width()) * bytes_per_pixel(a.format());
    const bool has_unused = bytes_per_pixel(a.format()) == 4;
    for (int32_t y = 0; y < a.height(); ++y) {
        if (std::memcmp(a.row(y), b.row(y), length) == 0)
            continue;
        for (size_t i = 0; i < length; ++i) {
            if (a.row(y)[i] != b.row(y)[i] && !(has_unused && i % 4 == 3))
                return false;
        }
    }
    return true;
}

} // namespace app
