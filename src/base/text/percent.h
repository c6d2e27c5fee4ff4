#pragma once

#include "base/text/string.h"

namespace base {

// For the values of a URL's query and the segments of its path: ASCII letters and digits stay, every other
// byte becomes "%" and two lower-case hexadecimal digits ("a-b": "a%2db").
string_t percent_encode(char_view_t text);
string_t percent_decode(char_view_t text); // a "%" without two digits stays

} // namespace base
