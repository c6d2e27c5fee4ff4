#pragma once

#include "base/containers/array.h"
#include "base/containers/ref_ptr.h"
#include "base/text/string.h"

namespace base {

using string_array_t = array_t<string_t>;

string_t string_join(const string_array_t& items, char_view_t separator);

// Appends the pieces between the separators, in order.
void string_split(char_view_t text, string_array_t& out, char separator, bool keep_empty);

} // namespace base
