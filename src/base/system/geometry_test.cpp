#include "base/system/geometry.h"

#include <gtest/gtest.h>

#include "base/system/display_scale.h"

namespace base {
namespace {

template <class Change>
rect_t changed(rect_t rect, Change change) {
    change(rect);
    return rect;
}

TEST(geometry, scales_points_and_sizes) {
    EXPECT_EQ((point_t{3, 5} * 1.5f), (point_t{4, 7}));
    EXPECT_EQ((point_t{-3, 5} / 2), (point_t{-1, 2}));
    EXPECT_EQ((extent_t{3, 5} * scale_t(2, 0.5f)), (extent_t{6, 2}));
    EXPECT_EQ((extent_t{3, 5}.scale_rounded(1.5)), (extent_t{5, 8}));
    EXPECT_EQ(point_distance({0, 0}, {3, 4}), 5);
    EXPECT_EQ(point_distance({0, 0}, {1, 1}), 1);
    EXPECT_EQ(point_distance({INT32_MIN, 0}, {-1, 0}), INT32_MAX);
}

TEST(geometry, tells_what_is_inside) {
    const rect_t rect(0, 0, 10, 10);
    EXPECT_TRUE(rect.contains_point({0, 0}));
    EXPECT_TRUE(rect.contains_point({9, 9}));
    EXPECT_FALSE(rect.contains_point({10, 5}));
    EXPECT_TRUE(rect.contains_rect(rect));
    EXPECT_FALSE(rect.contains_rect({5, 5, 11, 10}));
    EXPECT_EQ(rect.clamp_point({15, -3}), (point_t{10, 0}));
    EXPECT_TRUE(rect_t(5, 5, 5, 9).is_empty());
    EXPECT_FALSE(rect_t().is_set());
}

TEST(geometry, moves_and_resizes_rectangles) {
    const rect_t rect(0, 0, 5, 5), swapped(10, 8, 4, 2);
    EXPECT_EQ(changed(rect, [](rect_t& r) { r.center_x(10); }), rect_t(8, 0, 13, 5));
    EXPECT_EQ(changed(rect, [](rect_t& r) { r.center_on({0, 10}); }), rect_t(-2, 8, 3, 13));
    EXPECT_EQ(changed(rect, [](rect_t& r) { r.inflate(1, 2); }), rect_t(-1, -2, 6, 7));
    EXPECT_EQ(changed(rect, [](rect_t& r) { r.grow(1, 2); }), rect_t(0, 0, 6, 7));
    EXPECT_EQ(changed(rect_t(1, 2, 3, 4), [](rect_t& r) { r.transpose(); }), rect_t(2, 1, 4, 3));
    EXPECT_EQ(changed(rect_t(1, 2, 3, 5), [](rect_t& r) { r.to_origin(); }), rect_t(0, 0, 2, 3));
    EXPECT_EQ(swapped.extent(), (extent_t{6, 6}));
    EXPECT_EQ(changed(swapped, [](rect_t& r) { r.move_to({1, 1}); }), rect_t(1, 1, 7, 7));
    EXPECT_EQ(rect.center(), (point_t{2, 2}));
}

TEST(geometry, combines_rectangles) {
    EXPECT_EQ(rect_union({}, {3, 4, 5, 6}), rect_t(3, 4, 5, 6));
    EXPECT_EQ(rect_union({0, 0, 2, 2}, {5, 5, 6, 6}), rect_t(0, 0, 6, 6));
    EXPECT_EQ(rect_union({2, 2, 0, 0}, {6, 6, 5, 5}), rect_t(0, 0, 6, 6));

    rect_t common(1, 1, 1, 1);
    EXPECT_TRUE(rect_intersect({0, 0, 10, 10}, {5, 5, 15, 15}, &common));
    EXPECT_EQ(common, rect_t(5, 5, 10, 10));
    EXPECT_FALSE(rect_intersect({0, 0, 10, 10}, {10, 0, 20, 10}, &common));
    EXPECT_FALSE(common.is_set());
}

TEST(display_scale, turns_what_is_meant_into_what_is_drawn) {
    const dpi_pair_t dpi{144, 96};
    EXPECT_EQ((point_t{11, 11} * dpi.factors()), (point_t{16, 11}));
    EXPECT_EQ((point_t{11, 11} / dpi.factors()), (point_t{7, 11}));
    EXPECT_EQ((point_t{-3, 0} * dpi.factors()), (point_t{-4, 0}));
    EXPECT_EQ((dpi_pair_t{192, 192}.ratio({96, 96})), scale_t(2));
    const rect_t rect(1, 1, 2, 2);
    EXPECT_EQ(rect * dpi_pair_t().factors(), rect);
    EXPECT_EQ(rect * dpi.factors(), rect_t(1, 1, 2, 2));
    EXPECT_EQ(changed(rect, [](rect_t& r) { r.scale_edges(1.5f); }), rect_t(1, 1, 3, 3));
}

} // namespace
} // namespace base
