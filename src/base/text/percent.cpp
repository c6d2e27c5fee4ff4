#include "base/text/percent.h"

#include "base/text/ascii.h"

namespace base {

string_t percent_encode(char_view_t text) {
    constexpr char_view_t digits = "0123456789abcdef";
    string_t encoded;
    for (const char c : text) {
        if (is_ascii_alnum(c)) {
            encoded.append(c);
        } else {
            encoded.append('%');
            encoded.append(digits[static_cast<uint8_t>(c) >> 4]);
            encoded.append(digits[c & 0xF]);
        }
    }
    return encoded;
}

} // namespace base
