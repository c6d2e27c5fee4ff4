#pragma once

#include <cstdint>

#include "base/text/string.h"

namespace base {

// A colour whose red, green and blue are not multiplied by its alpha (0 transparent, 255 opaque).
struct color_t {
    uint8_t red = 0;
    uint8_t green = 0;
    uint8_t blue = 0;
    uint8_t alpha = 0;

    static constexpr color_t grey(uint8_t level, uint8_t alpha) { return {level, level, level, alpha}; }
    static constexpr color_t from_argb(uint32_t argb) { // the alpha in the highest byte
        return {static_cast<uint8_t>(argb >> 16),
                static_cast<uint8_t>(argb >> 8),
                static_cast<uint8_t>(argb),
                static_cast<uint8_t>(argb >> 24)};
    }

    // From 0 to 1, as the drawing libraries take them.
    constexpr float red_f() const { return static_cast<float>(red) / 255; }
    constexpr float green_f() const { return static_cast<float>(green) / 255; }
    constexpr float blue_f() const { return static_cast<float>(blue) / 255; }
    constexpr float alpha_f() const { return static_cast<float>(alpha) / 255; }

    constexpr bool is_transparent() const { return alpha == 0; }

    string_t to_string() const; // "#RRGGBBAA", as settings keep it

    friend constexpr bool operator==(color_t, color_t) = default;
};

// Reads "#RRGGBB", which is opaque, or "#RRGGBBAA"; what follows the eighth digit is ignored. Anything else
// gives false and leaves the output as it was.
bool string_parse_color(char_view_t text, color_t& out);

} // namespace base
