#pragma once

#include <cstdint>

namespace app {

// The codes are those that stored pictures and other computers know. Words are little-endian.
enum class pixel_format_t : uint32_t {
    undefined,
    x8r8g8b8, // 0x00RRGGBB: blue, green, red and an unused byte in memory
    x8b8g8r8, // 0x00BBGGRR
    r8g8b8,   // three bytes: red, green, blue
    x1r5g5b5,
    r5g6b5,
};

constexpr uint32_t bytes_per_pixel(pixel_format_t format) { // 0 where the format is undefined
    switch (format) {
    case pixel_format_t::x8r8g8b8:
    case pixel_format_t::x8b8g8r8:
        return 4;
    case pixel_format_t::r8g8b8:
        return 3;
    case pixel_format_t::x1r5g5b5:
    case pixel_format_t::r5g6b5:
        return 2;
    default:
        return 0;
    }
}

// Of a pixel of 4 bytes. The fourth means nothing on a screen, and programs write there what they like.
constexpr uint32_t color_bits = 0x00FFFFFF;

constexpr const char* pixel_format_name(pixel_format_t format) {
    switch (format) {
    case pixel_format_t::x8r8g8b8:
        return "X8R8G8B8";
    case pixel_format_t::x8b8g8r8:
        return "X8B8G8R8";
    case pixel_format_t::r8g8b8:
        return "R8G8B8";
    case pixel_format_t::x1r5g5b5:
        return "X1R5G5B5";
    case pixel_format_t::r5g6b5:
        return "R5G6B5";
    default:
        return "undefined";
    }
}

} // namespace app
