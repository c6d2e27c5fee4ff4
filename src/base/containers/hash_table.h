#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <unordered_map>
#include <unordered_set>

#include "base/text/string.h"

namespace base {

uint64_t hash_bytes(const void* data, size_t size); // valid inside this process only

struct key_hash_t {
    using is_transparent = void;
    size_t operator()(char_view_t text) const { return hash_bytes(text.data(), text.size()); }
    template <std::integral T>
    size_t operator()(T number) const {
        const auto wide = static_cast<uint64_t>(number); // equal numbers of different types hash alike
        return hash_bytes(&wide, sizeof(wide));
    }
};

// The standard's tables over the system's hash. A string_t key is looked up by any text, without a copy.
template <class Key, class Value>
using hash_table_t = std::unordered_map<Key, Value, key_hash_t, std::equal_to<>>;
using string_hash_set_t = std::unordered_set<string_t, key_hash_t, std::equal_to<>>;

} // namespace base
