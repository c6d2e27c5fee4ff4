#pragma once

#include <cstdint>
#include <functional>

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// By it a row, tile or node is recognised when others have come, gone or moved: a number that stays the same
// for as long as it is there, such as an ID or the hash of its name.
using row_key_t = uint64_t;

inline row_key_t key_of_name(const string_t& name) {
    return std::hash<char_view_t>()(name.view());
}

} // namespace app
