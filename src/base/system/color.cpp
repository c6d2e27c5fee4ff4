#include "base/system/color.h"

#include <algorithm>

#include "base/text/format.h"
#include "base/text/parse.h"

namespace base {

void color_t::blend_over(color_t source) {
    const uint32_t covered = (255 - source.alpha) * uint32_t{alpha}; // 255 times what still shows of this one
    const uint32_t blended_alpha = source.alpha + covered / 255;
    if (blended_alpha == 0)
        return; // nothing over nothing
    const auto blend = [&](uint32_t from, uint32_t onto) {
        // The alpha was cut to a whole number, so a bright colour may come out above 255.
        const uint32_t level = (from * source.alpha + onto * covered / 255) / blended_alpha;
        return static_cast<uint8_t>(std::min(level, 255u));
    };
    *this = {blend(source.red, red),
             blend(source.green, green),
             blend(source.blue, blue),
             static_cast<uint8_t>(blended_alpha)};
}

uint32_t color_t::blend_onto_pixel(uint32_t pixel) const {
    color_t result = from_argb(pixel_swap_red_blue(pixel));
    result.blend_over(*this);
    return pixel_swap_red_blue(result.to_argb());
}

string_t color_t::to_string() const {
    return string_format("#%02X%02X%02X%02X", red, green, blue, alpha);
}

bool string_parse_color(char_view_t text, color_t& out) {
    text = text.substr(0, 9);
    uint32_t rgba = 0;
    if (!text.starts_with('#') || (text.size() != 7 && text.size() != 9) || !string_parse_uint32(text, rgba))
        return false;
    if (text.size() == 7)
        rgba = rgba << 8 | 0xFF;
    out = color_t::from_argb(rgba >> 8 | rgba << 24);
    return true;
}

} // namespace base
