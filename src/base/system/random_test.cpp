/*
 * Checks the edge cases and that the upper bound is left out.
 */
#include "base/system/random.h"

#include <gtest/gtest.h>

#include <set>

namespace base {
namespace {

TEST(random, stays_within_its_bounds_and_reaches_them) {
    EXPECT_EQ(random_below(0), 0u);
    EXPECT_EQ(random_below(1), 0u);
    EXPECT_EQ(random_between(5, 5), 5u);
    std::set<uint32_t> seen;
    for (int i = 0; i < 10000; ++i)
        seen.insert(random_between(5, 9));
    // With 10000 draws from four values, missing one is practically impossible.
    EXPECT_EQ(seen, (std::set<uint32_t>{5, 6, 7, 8}));
    EXPECT_NE(random_u64(), random_u64());
}

} // namespace
} // namespace base
