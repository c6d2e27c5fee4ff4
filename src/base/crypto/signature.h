#pragma once

#include <span>

#include "base/text/string.h"

namespace base {

// Whether the owner of this public Ed25519 key, given as PEM, has signed these bytes. Also false for what is
// no such key.
bool ed25519_verify(char_view_t public_key, std::span<const uint8_t> bytes,
                    std::span<const uint8_t> signature);

} // namespace base
