/*
 * Turns control characters, backslashes and quotes into two-character sequences and back. Both
 * directions use one pair of parallel tables, and the number of entries that a caller admits
 * decides which dialect it speaks. Both readers share one loop, which copies whatever it doesn't
 * recognise, so malformed input never fails.
 */
#include "base/text/escape.h"

#include <charconv>

namespace base {

namespace {

// The first four characters are written as the letters below them.
constexpr char_view_t escaped = "\t\n\r\\\"";
// Must keep the order of the table above: an index found in one is used in the other.
constexpr char_view_t letters = "tnr\\\"";
constexpr size_t without_quote = 4;

// Reads the digits behind "\u", fewer where the text ends sooner, and returns how many; 0 where they are
// none.
size_t read_byte(char_view_t digits, char& byte) {
    digits = digits.substr(0, 4);
    uint32_t value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
    // All digits must be used up: "41" at the end of a text gives 1 byte, but "41 b" gives none.
    if (error != std::errc() || end != digits.data() + digits.size())
        return 0;
    // Only the low eight bits stay: "20ac" becomes the byte AC.
    byte = static_cast<char>(value);
    return digits.size();
}

string_t unescape(char_view_t text, size_t kinds) {
    string_t out;
    out.reserve(static_cast<uint32_t>(text.size()));
    for (size_t i = 0; i < text.size(); ++i) {
        // A backslash at the very end has no letter behind it and is copied as it is.
        if (text[i] != '\\' || i + 1 == text.size()) {
            out.append(text[i]);
            continue;
        }
        const char letter = text[++i];
        // With four kinds the quote isn't found, so a backslash and a quote both stay.
        const size_t kind = letters.substr(0, kinds).find(letter);
        char byte = 0;
        if (kind != letters.npos) {
            out.append(escaped[kind]);
        } else if (const size_t digits =
                       letter == 'u' && kinds == letters.size() ? read_byte(text.substr(i + 1), byte) : 0) {
            out.append(byte);
            i += digits;
        } else {
            out.append('\\');
            out.append(letter);
        }
    }
    return out;
}

} // namespace

string_t config_escape(char_view_t text) {
    string_t out;
    out.reserve(static_cast<uint32_t>(text.size()));
    for (const char c : text) {
        const size_t kind = escaped.substr(0, without_quote).find(c);
        if (kind != escaped.npos)
            out.append('\\');
        out.append(kind == escaped.npos ? c : letters[kind]);
    }
    return out;
}

string_t config_unescape(char_view_t text) {
    return unescape(text, without_quote);
}

string_t string_unescape(char_view_t text) {
    return unescape(text, letters.size());
}

} // namespace base
