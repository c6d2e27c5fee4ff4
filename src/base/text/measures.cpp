/*
 * Measures how varied bytes are and how far neighbours lie apart. byte_entropy builds on the
 * counts of count_byte_symbols, while mean_abs_delta looks at the order of the bytes instead.
 * Empty input gives no counts, or 0.
 */
#include "base/text/measures.h"

#include <array>
#include <cmath>
#include <cstdlib>

namespace base {

std::vector<uint32_t> count_byte_symbols(std::span<const uint8_t> bytes) {
    std::vector<uint32_t> counts;
    std::array<size_t, 256> places{}; // one past the index in `counts`, 0 for a value not seen yet
    for (const uint8_t byte : bytes) {
        if (places[byte] == 0) {
            counts.push_back(0);
            places[byte] = counts.size();
        }
        ++counts[places[byte] - 1];
    }
    return counts;
}

double byte_entropy(std::span<const uint8_t> bytes) {
    double entropy = 0;
    for (const uint32_t count : count_byte_symbols(bytes)) {
        // A count is at least 1, so the logarithm never meets 0; without bytes the loop doesn't
        // run and nothing is divided by 0.
        const double share = static_cast<double>(count) / static_cast<double>(bytes.size());
        entropy -= share * std::log2(share);
    }
    return entropy;
}

float mean_abs_delta(std::span<const uint8_t> bytes) {
    if (bytes.empty())
        return 0;
    uint32_t sum = 0;
    // The difference is taken as int, so even 127 to -128 gives 255.
    for (size_t i = 1; i < bytes.size(); ++i)
        sum += std::abs(static_cast<int8_t>(bytes[i]) - static_cast<int8_t>(bytes[i - 1]));
    return static_cast<float>(sum) / static_cast<float>(bytes.size());
}

} // namespace base
