#pragma once

#include <cstdint>

#include "base/names.h"

namespace app {

// Makes one character of a dead key and the key that follows it: ´ and e are é.
class dead_key_table_t {
public:
    enum result_t {
        dead_key_more,     // the key begins or continues a sequence
        dead_key_composed, // it ends one, which makes the character
        dead_key_broken,   // nothing continues this way: the character is that of the keys before this one
        dead_key_none,     // it has nothing to do with dead keys
    };
    result_t lookup(uint32_t keysym, uint32_t& character);

    static bool is_accent(char32_t character); // some keyboard has a dead key for it

    bool pending() const { return pending_; }
    void reset() { pending_ = nullptr; }

private:
    const struct dead_key_node_t* pending_ = nullptr; // the last key of the sequence that has begun
};

} // namespace app
