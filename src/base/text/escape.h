#pragma once

#include "base/text/string.h"

namespace base {

// Two ways to keep a text on one line. They differ in the double quote, and each reader needs its own writer:
// a file written by the wrong one changes its values at every save.

// For stored records: tab, line feed, carriage return, backslash and the double quote. Reading also takes
// "\u" and four hexadecimal digits for the byte that their last two give.
string_t string_escape(char_view_t text);
string_t string_unescape(char_view_t text);

// For configuration files and telemetry texts: the same without the double quote, and no "\u".
string_t config_escape(char_view_t text);
string_t config_unescape(char_view_t text);

} // namespace base
