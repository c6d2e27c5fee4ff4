#include "base/text/utf8.h"

#include <algorithm>
#include <array>
#include <utility>

namespace base {

namespace {

// The length that a lead byte announces, 0 for a byte that leads nothing.
uint32_t sequence_length(uint8_t lead) {
    if (lead < 0x80)
        return 1;
    if (lead >= 0xC2 && lead < 0xE0)
        return 2;
    if (lead >= 0xE0 && lead < 0xF0)
        return 3;
    return lead >= 0xF0 && lead < 0xF5 ? 4 : 0;
}

bool is_continuation(char c) {
    return (static_cast<uint8_t>(c) & 0xC0) == 0x80;
}

bool is_character(char32_t c) {
    return c < 0xD800 || (c > 0xDFFF && c < 0x110000);
}

} // namespace

void utf8_append(std::string& out, char32_t c) {
    if (!is_character(c))
        c = replacement_character;
    if (c < 0x80) {
        out += static_cast<char>(c);
        return;
    }
    const int continuations = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    constexpr std::array<uint8_t, 4> lead_marks = {0, 0xC0, 0xE0, 0xF0};
    out += static_cast<char>(lead_marks[continuations] | (c >> (6 * continuations)));
    for (int i = continuations - 1; i >= 0; --i)
        out += static_cast<char>(0x80 | ((c >> (6 * i)) & 0x3F));
}

char32_t utf8_decode(char_view_t text, size_t& position) {
    const size_t start = position++;
    const auto lead = static_cast<uint8_t>(text[start]);
    const uint32_t length = sequence_length(lead);
    if (length == 1)
        return lead;
    if (length == 0 || length > text.size() - start)
        return replacement_character;

    char32_t c = lead & (0x7F >> length);
    for (uint32_t i = 1; i < length; ++i) {
        if (!is_continuation(text[start + i]))
            return replacement_character;
        c = c << 6 | (text[start + i] & 0x3F);
    }
    constexpr std::array<char32_t, 5> smallest = {0, 0, 0x80, 0x800, 0x10000};
    if (c < smallest[length] || !is_character(c))
        return replacement_character;
    position = start + length;
    return c;
}

char_view_t utf8_cut(char_view_t text, size_t size) {
    if (text.size() <= size)
        return text;
    size_t end = size;
    while (end > 0 && size - end < 3 && is_continuation(text[end]))
        --end;
    return text.substr(0, is_continuation(text[end]) ? size : end);
}

std::string utf8_plain(char_view_t typed) {
    constexpr std::pair<char32_t, char32_t> unseen[] = {{U'\t', U'\r'},
                                                        {U' ', U' '},
                                                        {0xA0, 0xA0}, // it keeps a line together
                                                        {0x1680, 0x1680},
                                                        {0x2000, 0x200F}, // and marks of direction
                                                        {0x2028, 0x202F},
                                                        {0x205F, 0x206F},
                                                        {0x2800, 0x2800},
                                                        {0x3000, 0x3000},
                                                        {0xFEFF, 0xFEFF}};
    constexpr char32_t first_wide = 0xFF01, last_wide = 0xFF5E, wide_stop = 0x3002;
    std::string plain;
    for (size_t at = 0; at < typed.size();) {
        char32_t letter = utf8_decode(typed, at);
        if (std::ranges::any_of(
                unseen, [&](const auto& range) { return letter >= range.first && letter <= range.second; }))
            continue;
        if (letter >= first_wide && letter <= last_wide)
            letter = letter - first_wide + U'!';
        utf8_append(plain, letter == wide_stop ? U'.' : letter);
    }
    return plain;
}

bool utf8_iterator_t::valid() const {
    if (position_ >= text_.length())
        return false;
    size_t end = position_;
    return utf8_decode(text_, end) != replacement_character || end - position_ > 1;
}

uint32_t utf8_iterator_t::current() const {
    size_t end = position_;
    return valid() ? utf8_decode(text_, end) : 0;
}

bool utf8_iterator_t::next() {
    if (!valid())
        return false;
    size_t end = position_;
    utf8_decode(text_, end);
    position_ = static_cast<uint32_t>(end);
    return valid();
}

} // namespace base
