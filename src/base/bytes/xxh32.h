#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace base {

// XXH32, a fast hash whose values other computers and stored files know. It proves nothing against
// somebody who wants two equal ones: that takes a digest (base/crypto/digest.h).
uint32_t xxh32(std::span<const uint8_t> bytes, uint32_t seed);

// The same of bytes that come in pieces. value() may be asked for at any time. A plain value, copied freely.
class xxh32_t {
public:
    explicit xxh32_t(uint32_t seed);

    void update(std::span<const uint8_t> bytes);
    uint32_t value() const;

private:
    alignas(8) std::byte state_[48]; // the library's, whose header is too large for this one
};

} // namespace base
