#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace base {

// How mixed some bytes are. The strength of a password is rated by the product of the last two.

// How often each distinct value occurs, in the order of first appearance.
std::vector<uint32_t> count_byte_symbols(std::span<const uint8_t> bytes);

double byte_entropy(std::span<const uint8_t> bytes); // Shannon's, in bits for each byte: 0 to 8

// The mean step from one byte to the next, as signed bytes. Their number divides, not that of the steps.
float mean_abs_delta(std::span<const uint8_t> bytes);

} // namespace base
