#pragma once

#include <compare>
#include <cstdint>

#include "base/text/string.h"

namespace peer {

using base::char_view_t;
using base::string_t;

// A file of the other computer, which may separate folders by "/" or by "\".
struct file_path_record_t {
    string_t name;
    string_t directory;
    string_t text;
    int32_t index = -1;
    int32_t kind = 0;

    // In the order of their folders. Index and kind don't matter.
    friend std::strong_ordering operator<=>(const file_path_record_t& a, const file_path_record_t& b);
    friend bool operator==(const file_path_record_t& a, const file_path_record_t& b) {
        return std::is_eq(a <=> b);
    }
};

void path_split(char_view_t path, file_path_record_t& record); // at the last separator
string_t path_join(const file_path_record_t& record);          // with "/"; without a name, it is empty

} // namespace peer
