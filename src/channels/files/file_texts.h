#pragma once

#include <cstdint>

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// How windows show files.

// In one line, whatever it holds: as long as a path may be on most screens.
string_t shown_file_name(char_view_t name);

// "1.50 KiB", or in octets "1.50 Kio".
string_t format_file_size(uint64_t bytes, bool octets = false);
string_t format_file_time(uint64_t us); // since 1970, as the user's language writes it

} // namespace app
