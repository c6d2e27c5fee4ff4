/*
 * Checks where a surface finds its pixels, who keeps them alive and what its copies change. Copies
 * of rectangles and blocks are compared with slow ones that decide for each pixel by itself
 * whether it belongs to the copy. Targets start with a picture of their own, so a pixel that was
 * wrongly written or left out shows up.
 */
#include "display/surface.h"

#include <gtest/gtest.h>

#include <vector>

#include "base/errors/exception.h"
#include "display/block_map.h"
#include "display/test_pictures.h"

namespace app {
namespace {

using enum pixel_format_t;

TEST(surface, finds_its_pixels_in_every_format) {
    struct {
        pixel_format_t format;
        uint32_t bytes;
        const char* name;
    } const cases[] = {
        {x8r8g8b8, 4, "X8R8G8B8"},
        {x8b8g8r8, 4, "X8B8G8R8"},
        {r8g8b8, 3, "R8G8B8"},
        {x1r5g5b5, 2, "X1R5G5B5"},
        {r5g6b5, 2, "R5G6B5"},
        {undefined, 0, "undefined"},
        {pixel_format_t(77), 0, "undefined"}, // as another computer may send it
    };
    for (const auto& c : cases) {
        const surface_t surface({5, 3}, c.format);
        EXPECT_STREQ(pixel_format_name(c.format), c.name);
        EXPECT_EQ(surface.stride(), static_cast<int32_t>(5 * c.bytes)) << c.name;
        // One row of 5 pixels and 2 more make 7. An unknown format has 0 bytes a pixel, so there
        // all pixels share one address.
        EXPECT_EQ(surface.pixel(2, 1) - surface.row(0), 7 * c.bytes) << c.name;
    }
}

TEST(surface, refuses_sizes_that_no_memory_holds) {
    EXPECT_THROW(surface_t({-1, 5}, x8r8g8b8), invalid_argument_exception_t);
    // Here the stride alone is too large. In the next case it fits, with 262144 bytes, but 65536
    // such rows don't fit into 32 bits.
    EXPECT_THROW(surface_t({2147483647, 2147483647}, x8r8g8b8), out_of_memory_exception_t);
    EXPECT_THROW(surface_t({65536, 65536}, x8r8g8b8), out_of_memory_exception_t);
}

TEST(surface, copies_share_pixels_and_their_last_one_frees_them) {
    // Tells through the flag when its last reference goes. The flag has to outlive it, so it is
    // declared outside.
    struct memory_t : ref_object_t {
        explicit memory_t(bool& f) : is_freed(f) {}
        ~memory_t() override { is_freed = true; }
        bool& is_freed;
        std::vector<uint8_t> bytes = std::vector<uint8_t>(64);
    };
    bool is_freed = false;
    surface_t copy;
    {
        const auto memory = make_ref<memory_t>(is_freed);
        // When this block ends, `memory` gives up its reference and the surface is the only owner
        // left.
        copy = surface_t({2, 2}, x8r8g8b8, 32, memory->bytes.data(), memory);
    }
    EXPECT_FALSE(copy.is_shared());
    {
        // Not a copy of the pixels: what is written through `other` has to be seen in `copy`, also
        // after `other` has gone.
        surface_t other = copy;
        EXPECT_TRUE(copy.is_shared());
        *other.pixel(1, 1) = 9;
    }
    EXPECT_FALSE(copy.is_shared());
    EXPECT_EQ(*copy.pixel(1, 1), 9);
    EXPECT_FALSE(is_freed);
    // Gives up the last reference, and the memory must go at once.
    copy = {};
    EXPECT_TRUE(is_freed);
}

TEST(surface, hashes_pixels_and_not_what_lies_between_the_rows) {
    const surface_t packed = noise_surface({7, 5});
    // Each row has 28 bytes of pixels and 12 of padding, which keep the value 0xEE and must not
    // count. The surface has no owner; the vector outlives it.
    std::vector<uint8_t> memory(5 * 40, 0xEE);
    surface_t padded({7, 5}, x8r8g8b8, 40, memory.data(), {});
    padded.copy_pixels(packed);
    EXPECT_EQ(padded.hash(), packed.hash());
    *padded.pixel(6, 4) ^= 1;
    EXPECT_NE(padded.hash(), packed.hash());
    // With 0 bytes a pixel, the rows add nothing to the hash, just as if there were no picture.
    EXPECT_EQ(surface_t({7, 5}, undefined).hash(), surface_t().hash());
}

// Each copy is compared with one made pixel by pixel.
TEST(surface, copies_rectangles_as_far_as_both_surfaces_reach) {
    const surface_t from = noise_surface({50, 40});
    struct {
        rect_t rect;
        point_t to;
    } const cases[] = {
        {{0, 0, 50, 40}, {0, 0}},
        {{3, 5, 20, 17}, {10, 2}},
        {{3, 5, 20, 17}, {-6, -9}},
        {{-5, -5, 100, 100}, {20, 20}},
        {{10, 10, 10, 20}, {0, 0}},
        {{-20, -20, -1, -1}, {5, 5}},
        {{60, 50, 70, 60}, {0, 0}},
    };
    // Among the cases are targets left of and above the picture, rectangles larger than the
    // source, an empty one and two that miss the source altogether.
    for (const auto& c : cases) {
        surface_t to = noise_surface({45, 60}, x8r8g8b8, 2);
        surface_t expected = copy_of(to);
        for (int32_t y = 0; y < 60; ++y) {
            for (int32_t x = 0; x < 45; ++x) {
                // The way back from target to source: for {3, 5, 20, 17} to (10, 2), the pixel
                // (10, 2) comes from (3, 5).
                const point_t source = point_t{x, y} - c.to + c.rect.top_left();
                if (c.rect.contains_point(source) && rect_t(from.size()).contains_point(source))
                    std::memcpy(expected.pixel(x, y), from.pixel(source.x, source.y), 4);
            }
        }
        to.copy_rect(from, c.rect, c.to);
        EXPECT_TRUE(equal_pixels(to, expected)) << c.rect.left << " " << c.to.x;
    }
}

TEST(surface, copies_nothing_from_another_format_or_size) {
    surface_t to = noise_surface({20, 20});
    const surface_t before = copy_of(to);
    // In turn another format, one row more, and a surface with neither size nor pixels.
    to.copy_pixels(noise_surface({20, 20}, x8b8g8r8, 2));
    to.copy_pixels(noise_surface({20, 21}, x8r8g8b8, 2));
    to.copy_pixels(surface_t());
    EXPECT_TRUE(equal_pixels(to, before));
}

TEST(surface, copies_marked_blocks_also_where_they_are_cut) {
    const extent_t size = {40, 37};
    const surface_t from = noise_surface(size);
    block_map_t blocks(size);
    // The picture has 3x3 blocks, the last column 8 pixels wide and the last row 5 high. Row 1 has
    // a gap between its marks, and row 2 has a run of two that reaches the cut corner.
    blocks.row(0)[1] = blocks.row(1)[0] = blocks.row(1)[2] = blocks.row(2)[1] = blocks.row(2)[2] = 1;
    surface_t to = noise_surface(size, x8r8g8b8, 2);
    surface_t expected = copy_of(to);
    for (int32_t y = 0; y < size.height; ++y) {
        for (int32_t x = 0; x < size.width; ++x) {
            if (blocks.row(static_cast<uint32_t>(y / 16))[x / 16])
                std::memcpy(expected.pixel(x, y), from.pixel(x, y), 4);
        }
    }
    to.copy_blocks(from, blocks);
    EXPECT_TRUE(equal_pixels(to, expected));
}

} // namespace
} // namespace app
