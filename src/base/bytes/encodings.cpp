/*
 * Turns blocks of bytes into hexadecimal or base32 text and back. Hex maps each byte to two digits
 * on its own. Base32 has to regroup eights into fives, so both directions push new bits in at the
 * low end of `bits` and take finished groups from above the `count` bits still pending.
 */
#include "base/bytes/encodings.h"

#include <charconv>
#include <string>

namespace base {

namespace {

constexpr char_view_t hex_digits = "0123456789abcdef";
constexpr char_view_t base32_digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

} // namespace

string_t blob_to_hex(const blob_t& blob) {
    if (!blob.is_set())
        return "(null)";
    std::string text;
    text.reserve(size_t{blob.size()} * 2);
    for (const uint8_t byte : blob.bytes()) {
        text += hex_digits[byte >> 4];
        text += hex_digits[byte & 15];
    }
    return text;
}

blob_t blob_from_hex(char_view_t text) {
    if (text.empty() || text.size() % 2 != 0)
        return {};
    blob_t blob = blob_alloc(static_cast<uint32_t>(text.size() / 2));
    uint8_t* out = blob.writable();
    // from_chars must consume both characters of a pair: it stops early at a bad digit, and takes
    // neither blanks, a plus sign nor an "0x" prefix.
    for (const char* pair = text.data(); pair != text.data() + text.size(); pair += 2)
        if (std::from_chars(pair, pair + 2, *out++, 16).ptr != pair + 2)
            return {};
    return blob;
}

blob_t base32_encode(const blob_t& blob) {
    std::string text;
    uint32_t bits = 0; // the lowest `count` of them aren't written yet
    uint32_t count = 0;
    for (const uint8_t byte : blob.bytes()) {
        bits = bits << 8 | byte;
        // At most 4 bits are left over from before, so a byte completes one or two digits. For "f"
        // (01100110) that is 01100, or 'M', with 110 left.
        for (count += 8; count >= 5; count -= 5)
            text += base32_digits[bits >> (count - 5) & 31];
    }
    // Zeros fill up the last digit from below: the 110 left of "f" becomes 11000, or 'Y'.
    if (count > 0)
        text += base32_digits[bits << (5 - count) & 31];
    return blob_t(bytes_of(text));
}

blob_t base32_decode(const blob_t& characters) {
    std::string decoded;
    uint32_t bits = 0;
    uint32_t count = 0;
    for (const char c : text_of(characters)) {
        const size_t digit = base32_digits.find(c);
        if (digit == base32_digits.npos)
            return blob_alloc(0);
        bits = bits << 5 | static_cast<uint32_t>(digit);
        count += 5;
        if (count >= 8) {
            count -= 8;
            // The cast drops the higher bits, which were written before. Fewer than 8 bits left at
            // the end are dropped too.
            decoded += static_cast<char>(bits >> count);
        }
    }
    return blob_t(bytes_of(decoded));
}

} // namespace base
