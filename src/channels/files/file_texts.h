#pragma once

#include "base/names.h"
#include "channels/files/records.h"

namespace app {

// How windows show files.

enum class file_column_t : uint8_t { name, size, type, time };
struct file_order_t {
    file_column_t column = file_column_t::name;
    bool is_ascending = true;
};
// Whether a comes before b. Folders come first, and before them "..", the way up.
bool file_info_less(const file_order_t& order, const peer::file_info_t& a, const peer::file_info_t& b);

// "1.50 KiB", or in octets "1.50 Kio"; the exact one adds "(1536 B)".
string_t format_file_size(uint64_t bytes, bool octets = false, bool exact = false);
string_t format_file_time(uint64_t us); // since 1970, as the user's language writes it

} // namespace app
