#pragma once

#include "base/text/string.h"

namespace base {

// How configuration files keep a text on one line: tab, line feed, carriage return and
// backslash.
string_t config_escape(char_view_t text);
string_t config_unescape(char_view_t text);

// For embedded texts, which people write: it also takes the double quote, and "\u" and four hexadecimal
// digits for the byte that their last two give.
string_t string_unescape(char_view_t text);

} // namespace base
