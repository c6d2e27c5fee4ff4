#pragma once

#include <cstdint>
#include <string>

#include "base/text/string.h"

namespace base {

constexpr char32_t replacement_character = 0xFFFD;

void utf8_append(std::string& out, char32_t code_point); // what is no character becomes U+FFFD

// Reads the character at position and moves behind it. A malformed sequence gives U+FFFD and moves one byte.
char32_t utf8_decode(char_view_t text, size_t& position);

// The longest beginning of at most size bytes that doesn't end inside a character.
char_view_t utf8_cut(char_view_t text, size_t size);

// An address, a number or a code as somebody has typed or pasted it: without blanks of any kind and marks
// that don't show, and with the usual digits and letters where a Japanese keyboard has given wide ones.
std::string utf8_plain(char_view_t typed);

// Walks the characters of a text, up to its first NUL:
//   for (utf8_iterator_t it(text); it.valid(); it.next()) use(it.current());
class utf8_iterator_t {
public:
    explicit utf8_iterator_t(char_view_t text) : text_(text.substr(0, text.find('\0'))) {}

    bool valid() const;       // a whole character starts here
    uint32_t current() const; // 0 at the end and at a malformed byte
    bool next();              // false where no whole character follows; a malformed byte is not passed
    uint32_t position() const { return position_; }

private:
    string_t text_;
    uint32_t position_ = 0;
};

} // namespace base
