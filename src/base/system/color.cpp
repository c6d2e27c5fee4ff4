/*
 * Writes colours as hexadecimal text and reads them back through one 32-bit number.
 */
#include "base/system/color.h"

#include "base/text/format.h"
#include "base/text/parse.h"

namespace base {

string_t color_t::to_string() const {
    return string_format("#%02X%02X%02X%02X", red, green, blue, alpha);
}

bool string_parse_color(char_view_t text, color_t& out) {
    text = text.substr(0, 9);
    uint32_t rgba = 0;
    if (!text.starts_with('#') || (text.size() != 7 && text.size() != 9) || !string_parse_uint32(text, rgba))
        return false;
    // "#FF0000" gives 0xFF0000 and becomes 0xFF0000FF.
    if (text.size() == 7)
        rgba = rgba << 8 | 0xFF;
    // Moves the alpha from the lowest byte to the highest: 0x11223344 becomes 0x44112233.
    out = color_t::from_argb(rgba >> 8 | rgba << 24);
    return true;
}

} // namespace base
