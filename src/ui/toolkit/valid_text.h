#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// The text, or what can be read of it. GTK and screen readers take only UTF-8, and what other computers send
// may be none.
string_t valid_text(const string_t& text);

} // namespace app
