/*
 * Checks the rounding, the excluded right and bottom edges, and rectangles whose edges are in the
 * wrong order.
 */
#include "base/system/geometry.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(geometry, scales_sizes) {
    // 4.5 and 7.5 are both rounded away from zero.
    EXPECT_EQ((extent_t{3, 5}.scale_rounded(1.5)), (extent_t{5, 8}));
}

TEST(geometry, tells_what_is_inside) {
    const rect_t rect(0, 0, 10, 10);
    EXPECT_TRUE(rect.contains_point({0, 0}));
    EXPECT_TRUE(rect.contains_point({9, 9}));
    EXPECT_FALSE(rect.contains_point({10, 5}));
    // The last pixel, (9, 9), is what counts, not the corner (10, 10).
    EXPECT_TRUE(rect.contains_rect(rect));
    EXPECT_FALSE(rect.contains_rect({5, 5, 11, 10}));
    EXPECT_TRUE(rect_t(5, 5, 5, 9).is_empty());
    EXPECT_FALSE(rect_t().is_set());
}

TEST(geometry, measures_and_widens_rectangles) {
    rect_t rect(0, 0, 5, 5);
    // The half pixel is cut off: 5 / 2 is 2.
    EXPECT_EQ(rect.center(), (point_t{2, 2}));
    rect.inflate(1);
    EXPECT_EQ(rect, rect_t(-1, -1, 6, 6));
    EXPECT_EQ(rect_t(10, 8, 4, 2).extent(), (extent_t{6, 6}));
}

TEST(geometry, combines_rectangles) {
    EXPECT_EQ(rect_union({}, {3, 4, 5, 6}), rect_t(3, 4, 5, 6));
    EXPECT_EQ(rect_union({0, 0, 2, 2}, {5, 5, 6, 6}), rect_t(0, 0, 6, 6));
    // Both are reversed, yet the union comes out in the right order.
    EXPECT_EQ(rect_union({2, 2, 0, 0}, {6, 6, 5, 5}), rect_t(0, 0, 6, 6));

    // Set at first, so that the last check shows it was cleared.
    rect_t common(1, 1, 1, 1);
    EXPECT_TRUE(rect_intersect({0, 0, 10, 10}, {5, 5, 15, 15}, &common));
    EXPECT_EQ(common, rect_t(5, 5, 10, 10));
    // They meet at x = 10, which lies outside the first.
    EXPECT_FALSE(rect_intersect({0, 0, 10, 10}, {10, 0, 20, 10}, &common));
    EXPECT_FALSE(common.is_set());
}

} // namespace
} // namespace base
