#include "display/block_map.h"

#include <gtest/gtest.h>

#include "base/errors/exception.h"
#include "display/test_pictures.h"

namespace app {
namespace {

constexpr extent_t full_hd = {1920, 1080};

// The marked blocks' bounds: first column and row, and those behind the last.
rect_t marked_area(const block_map_t& map) {
    rect_t area;
    for (uint32_t y = 0; y < map.rows(); ++y) {
        for (uint32_t x = 0; x < map.columns(); ++x) {
            if (map.row(y)[x])
                area = rect_union(
                    area, {point_t{static_cast<int32_t>(x), static_cast<int32_t>(y)}, extent_t{1, 1}});
        }
    }
    return area;
}

TEST(block_map, marks_the_tiles_around_a_rectangle) {
    struct {
        rect_t rect, marked;
    } const cases[] = {
        {{0, 0, 1, 1}, {0, 0, 4, 4}},
        {{100, 100, 120, 120}, {4, 4, 8, 8}},
        {{100, 100, 127, 127}, {4, 4, 12, 12}}, // 2 pixels further begins the next tile
        {{65, 66, 70, 70}, {0, 4, 8, 8}},
        {{-10, -10, -1, -1}, {0, 0, 4, 4}},
        {{-10, -10, -2, -2}, {}},
        {{1900, 1070, 5000, 5000}, {116, 64, 120, 68}},
        {{2000, 0, 2010, 10}, {}},
        {{50, 50, 50, 60}, {}},
        {{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}, {0, 0, 120, 68}},
    };
    for (const auto& c : cases) {
        block_map_t map(full_hd);
        map.mark_rect(c.rect);
        EXPECT_EQ(marked_area(map), c.marked) << c.rect.left;
        EXPECT_EQ(map.is_marked(), c.marked.is_set());
        EXPECT_EQ(map.is_row_marked(64), c.marked.bottom > 64);
    }
}

TEST(block_map, merges_only_a_map_of_the_same_blocks) {
    block_map_t map({33, 16}), same({40, 16}), other({49, 16});
    map.row(0)[0] = 1;
    same.row(0)[2] = 1;
    other.fill();
    map.merge(same);
    map.merge(other);
    EXPECT_TRUE(map.row(0)[0] && !map.row(0)[1] && map.row(0)[2]);
}

// Each pixel of a picture whose edges cut blocks: what is missed stays wrong. The unused byte changes when a
// program draws the same again by other means.
TEST(changed_blocks, are_found_by_a_change_anywhere) {
    const extent_t size = {37, 35};
    const surface_t last = noise_surface(size);
    surface_t frame = copy_of(last);
    EXPECT_FALSE(changed_blocks(last, frame).is_marked());
    for (int32_t y = 0; y < size.height; ++y) {
        for (int32_t x = 0; x < size.width; ++x) {
            *frame.pixel(x, y) ^= 1;
            ASSERT_EQ(marked_area(changed_blocks(last, frame)),
                      rect_t(point_t{x / 16, y / 16}, extent_t{1, 1}));
            *frame.pixel(x, y) ^= 1;
            frame.pixel(x, y)[3] ^= 255;
            ASSERT_FALSE(changed_blocks(last, frame).is_marked());
        }
    }
}

TEST(changed_blocks, are_damaged_ones_or_all_of_another_shape) {
    const surface_t last = noise_surface({64, 64});
    surface_t frame = copy_of(last);
    block_map_t damage(frame.size());
    *frame.pixel(0, 0) ^= 1;
    *frame.pixel(63, 63) ^= 1;
    damage.row(0)[0] = damage.row(0)[1] = 1;
    EXPECT_EQ(marked_area(changed_blocks(last, frame, &damage)), (rect_t{0, 0, 1, 1}));
    damage.row(3)[3] = 1;
    EXPECT_EQ(marked_area(changed_blocks(last, frame, &damage)), (rect_t{0, 0, 4, 4}));
    EXPECT_EQ(marked_area(changed_blocks({}, frame, &damage)), (rect_t{0, 0, 4, 4}));

    const surface_t larger = noise_surface({80, 64});
    EXPECT_EQ(marked_area(changed_blocks(last, larger)), (rect_t{0, 0, 5, 4}));
    EXPECT_THROW(changed_blocks(last, larger, &damage), invalid_argument_exception_t);
    EXPECT_THROW(changed_blocks({}, noise_surface({64, 64}, pixel_format_t::r5g6b5)),
                 invalid_argument_exception_t);
}

TEST(moved_blocks, are_the_marked_ones_whose_pixels_stood_elsewhere) {
    const extent_t size = {200, 150}; // 12 whole columns and 9 whole rows
    const surface_t previous = noise_surface(size);
    surface_t next = noise_surface(size, pixel_format_t::x8r8g8b8, 2);
    const point_t displacement = {5, -21};
    next.copy_rect(previous, rect_t(size), displacement);
    next.pixel(90, 90)[3] ^= 255; // the unused byte
    *next.pixel(50, 50) ^= 1;     // in the block (3, 3)

    block_map_t marked(size);
    marked.fill();
    marked.row(2)[5] = 0;
    const block_map_t moved = moved_blocks(marked, previous, next, displacement);
    for (uint32_t y = 0; y < moved.rows(); ++y) {
        for (uint32_t x = 0; x < moved.columns(); ++x) {
            const bool is_inside = x >= 1 && x < 12 && y < 8; // 150 - 21 = 129 rows are left
            const bool is_excepted = (x == 3 && y == 3) || (x == 5 && y == 2);
            EXPECT_EQ(moved.row(y)[x] != 0, is_inside && !is_excepted) << x << " " << y;
        }
    }
    EXPECT_FALSE(moved_blocks(marked, previous, next, {0, 4000}).is_marked());
}

TEST(block_map, finds_few_rectangles_for_marked_blocks) {
    block_map_t all({1000, 500});
    all.fill();
    EXPECT_EQ(marked_rects(all), std::vector{rect_t(0, 0, 1000, 500)});

    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        const extent_t size = {static_cast<int32_t>(1 + random() % 200),
                               static_cast<int32_t>(1 + random() % 200)};
        block_map_t blocks(size);
        for (uint32_t y = 0; y < blocks.rows(); ++y)
            for (uint32_t x = 0; x < blocks.columns(); ++x)
                blocks.row(y)[x] = random() % 3 ? 255 : 0;
        const std::vector<rect_t> rects = marked_rects(blocks);
        for (int32_t y = 0; y < size.height; ++y) {
            for (int32_t x = 0; x < size.width; ++x) { // each pixel once, or not at all
                const auto count = std::ranges::count_if(rects, [&](const rect_t& rect) {
                    return rect.contains_point({x, y});
                });
                ASSERT_EQ(count, blocks.row(y / block_size)[x / block_size] ? 1 : 0);
            }
        }
        for (const rect_t& rect : rects)
            ASSERT_TRUE(rect_t(size).contains_rect(rect));
    }
}

} // namespace
} // namespace app
