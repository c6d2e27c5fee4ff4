#include "base/bytes/xxh32.h"

#define XXH_INLINE_ALL
#include <xxhash.h>

#include <new>

namespace base {

uint32_t xxh32(std::span<const uint8_t> bytes, uint32_t seed) {
    return XXH32(bytes.data(), bytes.size(), seed);
}

xxh32_t::xxh32_t(uint32_t seed) {
    static_assert(sizeof(XXH32_state_t) <= sizeof(state_) && alignof(XXH32_state_t) <= 8);
    XXH32_reset(new (state_) XXH32_state_t, seed);
}

void xxh32_t::update(std::span<const uint8_t> bytes) {
    if (!bytes.empty()) // the library takes no null pointer
        XXH32_update(std::launder(reinterpret_cast<XXH32_state_t*>(state_)), bytes.data(), bytes.size());
}

uint32_t xxh32_t::value() const {
    return XXH32_digest(std::launder(reinterpret_cast<const XXH32_state_t*>(state_)));
}

} // namespace base
