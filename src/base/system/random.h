#pragma once

#include <cstdint>

namespace base {

// Quick numbers for choices that may be guessed.
uint32_t random_below(uint32_t n);                    // 0 for n = 0
uint32_t random_between(uint32_t low, uint32_t high); // low to below high; low where they are equal

uint64_t random_u64(); // nobody can guess it; raises where the system gives no randomness

} // namespace base
