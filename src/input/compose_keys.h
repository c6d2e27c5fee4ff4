#pragma once

#include <cstdint>
#include <memory>

#include "input/dead_key_table.h"

struct xkb_compose_state;

namespace app {

// The sequences of keys that make one character in all programs of this user: with the Compose key, and with
// accents. They are read when the first one begins.
class compose_keys_t {
public:
    using result_t = dead_key_table_t::result_t;

    // As in dead_key_table_t, but a sequence that is broken leaves nothing.
    result_t lookup(uint32_t keysym, uint32_t& character);
    void reset();

private:
    void load();

    struct deleter_t {
        void operator()(xkb_compose_state* state) const;
    };
    bool is_loaded_ = false;
    std::unique_ptr<xkb_compose_state, deleter_t> state_; // none where the sequences can't be read
};

} // namespace app
