#pragma once

#include <cstdint>

#include "base/text/string.h"

namespace base {

// The one way in which settings, pages and files read values from text. A number is decimal digits, or "#"
// and hexadecimal digits ("#" alone is 0). Anything else, and what the type can't hold, gives false and
// leaves the output as it was.
bool string_parse_uint16(char_view_t text, uint16_t& out);
bool string_parse_uint32(char_view_t text, uint32_t& out);
bool string_parse_uint64(char_view_t text, uint64_t& out);

// "true", "t", "false" and "f" as they stand here, or a number that is 0 or 1.
bool string_parse_bool(char_view_t text, bool& out);

} // namespace base
