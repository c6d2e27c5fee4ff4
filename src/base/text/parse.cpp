/*
 * Reads numbers and booleans from a whole text, with one template behind all the integer widths.
 * The output is written only on success.
 */
#include "base/text/parse.h"

#include <charconv>

namespace base {

namespace {

template <class T>
bool parse_number(char_view_t text, T& out) {
    const bool is_hex = text.starts_with('#');
    if (text == "#") {
        out = 0;
        return true;
    }
    text.remove_prefix(is_hex);
    // A local, so that `out` stays as it was on failure.
    T value;
    const auto [end, error] =
        std::from_chars(text.data(), text.data() + text.size(), value, is_hex ? 16 : 10);
    // Also refuses what is left over, as in "4a". from_chars itself takes neither blanks nor a
    // plus, nor a minus for unsigned types.
    if (error != std::errc() || end != text.data() + text.size())
        return false;
    out = value;
    return true;
}

} // namespace

bool string_parse_uint16(char_view_t text, uint16_t& out) {
    return parse_number(text, out);
}

bool string_parse_uint32(char_view_t text, uint32_t& out) {
    return parse_number(text, out);
}

bool string_parse_uint64(char_view_t text, uint64_t& out) {
    return parse_number(text, out);
}

bool string_parse_bool(char_view_t text, bool& out) {
    uint32_t number = 0;
    // The words are tried first; "false" and "f" skip the parsing and leave the number at 0.
    if (text == "true" || text == "t")
        number = 1;
    else if (text != "false" && text != "f" && (!parse_number(text, number) || number > 1))
        return false;
    out = number != 0;
    return true;
}

} // namespace base
