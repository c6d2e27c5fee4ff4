#include "display/screen_pixels.h"

#include <bit>
#include <cstring>

namespace app {

screen_pixels_t::screen_pixels_t(uint32_t bytes, uint32_t red, uint32_t green, uint32_t blue) {
    if (bytes == 4 && green == 0xff00 &&
        ((red == 0xff0000 && blue == 0xff) || (red == 0xff && blue == 0xff0000))) {
        format_ = stored_ = blue == 0xff ? pixel_format_t::x8r8g8b8 : pixel_format_t::x8b8g8r8;
        return;
    }
    constexpr int most_bits = 12;
    const std::array masks = {blue, green, red};
    for (const uint32_t mask : masks) {
        const auto value = mask ? mask >> std::countr_zero(mask) : 0;
        if ((bytes != 2 && bytes != 4) || !value || (value & (value + 1)) || std::popcount(mask) > most_bits)
            return;
    }
    format_ = pixel_format_t::x8r8g8b8;
    stored_ = bytes == 2 ? pixel_format_t::r5g6b5 : pixel_format_t::x8r8g8b8;
    for (size_t i = 0; i < masks.size(); ++i) {
        const auto shift = static_cast<uint32_t>(std::countr_zero(masks[i]));
        const uint32_t most = masks[i] >> shift;
        tables_[i] = {masks[i], shift, std::vector<uint32_t>(most + size_t{1})};
        for (uint32_t value = 0; value <= most; ++value)
            tables_[i].colors[value] = (value * 255 + most / 2) / most << 8 * i;
    }
}

template <class Word>
void screen_pixels_t::convert_row(const uint8_t* from, uint8_t* to, int32_t count) const {
    for (int32_t i = 0; i < count; ++i) {
        Word pixel;
        std::memcpy(&pixel, from + sizeof(pixel) * static_cast<size_t>(i), sizeof(pixel));
        uint32_t color = 0;
        for (const table_t& table : tables_)
            color |= table.colors[(pixel & table.mask) >> table.shift];
        std::memcpy(to + sizeof(color) * static_cast<size_t>(i), &color, sizeof(color));
    }
}

void screen_pixels_t::convert(const surface_t& from, surface_t& to, point_t corner) const {
    const auto convert_any = bytes_per_pixel(stored_) == 2 ? &screen_pixels_t::convert_row<uint16_t>
                                                           : &screen_pixels_t::convert_row<uint32_t>;
    for (int32_t y = 0; y < from.height(); ++y)
        (this->*convert_any)(from.row(y), to.pixel(corner.x, corner.y + y), from.width());
}

} // namespace app
