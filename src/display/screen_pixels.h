#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "base/names.h"
#include "display/surface.h"

namespace app {

// How an X server has the pixels of its screen, by the masks of their colours. Frames have 8 bits a colour in
// 4 bytes. What lies otherwise, as with 16 or 30 bits a pixel, is converted.
class screen_pixels_t {
public:
    screen_pixels_t() = default;
    screen_pixels_t(uint32_t bytes, uint32_t red, uint32_t green, uint32_t blue); // 2 or 4 bytes a pixel

    pixel_format_t format() const { return format_; } // of frames; undefined where there can't be any
    bool is_converted() const { return !tables_[0].colors.empty(); }
    pixel_format_t stored_format() const { return stored_; } // of the same bytes a pixel as the server has

    void convert(const surface_t& from, surface_t& to, point_t corner) const; // all lies within both

private:
    struct table_t {
        uint32_t mask = 0;
        uint32_t shift = 0;
        std::vector<uint32_t> colors; // by the server's value
    };
    template <class Word>
    void convert_row(const uint8_t* from, uint8_t* to, int32_t count) const;

    pixel_format_t format_ = pixel_format_t::undefined;
    pixel_format_t stored_ = pixel_format_t::undefined;
    std::array<table_t, 3> tables_; // blue, green, red
};

} // namespace app
