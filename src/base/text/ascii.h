#pragma once

#include "base/text/string.h"

namespace base {

// Letters and digits as protocols and formats mean them, whatever the user's locale: a Turkish one would turn
// "DIGEST" into "dıgest".

constexpr bool is_ascii_alnum(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

inline string_t ascii_to_lower(char_view_t text) {
    std::string lower(text);
    for (char& c : lower)
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
    return lower;
}

} // namespace base
