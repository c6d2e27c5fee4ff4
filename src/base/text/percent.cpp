/*
 * Encodes text byte by byte for URLs and decodes it again. Malformed sequences are copied, so
 * decoding never fails.
 */
#include "base/text/percent.h"

#include <charconv>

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
            // Made unsigned first: where char is signed, a byte from 80 up would give a negative
            // index.
            encoded.append(digits[static_cast<uint8_t>(c) >> 4]);
            encoded.append(digits[c & 0xF]);
        }
    }
    return encoded;
}

string_t percent_decode(char_view_t text) {
    string_t decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        uint8_t byte = 0;
        const char* const digits = text.data() + i + 1;
        // Both digits must exist and both be read: for "%4g" from_chars stops after the "4", and
        // the "%" is copied.
        if (text[i] == '%' && i + 2 < text.size() &&
            std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            decoded.append(static_cast<char>(byte));
            i += 2;
        } else {
            decoded.append(text[i]);
        }
    }
    return decoded;
}

} // namespace base
