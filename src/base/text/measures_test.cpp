/*
 * Checks the measures on small inputs that can be worked out by hand, and on empty ones.
 */
#include "base/text/measures.h"

#include <gtest/gtest.h>

#include <array>
#include <numeric>

#include "base/bytes/blob.h"

namespace base {
namespace {

TEST(measures, tell_how_mixed_bytes_are) {
    EXPECT_EQ(count_byte_symbols(bytes_of("banana")), (std::vector<uint32_t>{1, 3, 2}));

    std::array<uint8_t, 256> every_value;
    std::iota(every_value.begin(), every_value.end(), uint8_t{0});
    // Each value has a share of 1/256, which adds 8/256 bits, 256 times.
    EXPECT_DOUBLE_EQ(byte_entropy(every_value), 8);
    EXPECT_DOUBLE_EQ(byte_entropy(bytes_of("aabb")), 1);
    EXPECT_DOUBLE_EQ(byte_entropy(bytes_of("aaaa")), 0);
    EXPECT_DOUBLE_EQ(byte_entropy({}), 0);

    // One step of 255, divided by two bytes.
    EXPECT_FLOAT_EQ(mean_abs_delta(bytes_of("\x7F\x80")), 127.5f); // 127 and -128
    // A single byte has no step.
    EXPECT_FLOAT_EQ(mean_abs_delta(bytes_of("a")), 0);
    EXPECT_FLOAT_EQ(mean_abs_delta({}), 0);
}

} // namespace
} // namespace base
