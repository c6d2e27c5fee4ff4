#pragma once

#include "base/names.h"
#include "base/text/secret_text.h"

namespace app {

inline constexpr uint32_t max_password = 4096;

// From the standard input, until that ends, however slowly it comes; of somebody who types, one line, which
// the terminal doesn't show. One more character than allowed shows that it is too long.
void read_password(secret_text_t& password);

} // namespace app
