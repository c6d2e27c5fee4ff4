/*
 * Checks the bits chosen for a level, the comparison and text of modes, and the expansion tables
 * for all valid bit counts. The limits on the products are those of the 16-bit arithmetic in the
 * kernels.
 */
#include "display/pixel_mode.h"

#include <gtest/gtest.h>

namespace app {
namespace {

using enum subsampling_t;

TEST(pixel_mode, keeps_bits_by_level) {
    const pixel_mode_t finest(12, yuv444);
    EXPECT_EQ(finest.level(), 9);
    EXPECT_EQ(finest.ybits(), 8);
    EXPECT_EQ(finest.cbits(), 9);
    EXPECT_EQ(finest.luma_shift(), 0u);
    EXPECT_EQ(finest.chroma_shift(), 0u);
    EXPECT_NE(pixel_mode_t(4, yuv420), pixel_mode_t(4, yuv444));
    // Both levels keep 3 bits of luma; only chroma differs, with 4 and 5.
    EXPECT_NE(pixel_mode_t(1), pixel_mode_t(2));
    EXPECT_EQ(pixel_mode_t(3), pixel_mode_t(yuv420, 4, 5)); // whatever the level
    EXPECT_STREQ(pixel_mode_t(7).to_string().c_str(), "quality(subsampling=420, ybits=6, cbits=7)");
    EXPECT_STREQ(pixel_mode_t(subsampling_t(5), 8, 9).to_string().c_str(),
                 "quality(subsampling=ERROR, ybits=8, cbits=9)");
}

// A wrong number here tints every picture.
TEST(pixel_mode, expands_each_sample_to_the_full_range) {
    for (const subsampling_t subsampling : {yuv420, yuv444}) {
        for (uint8_t ybits = 0; ybits < 12; ++ybits) {
            for (uint8_t cbits = 0; cbits < 12; ++cbits) {
                const pixel_mode_t mode(subsampling, ybits, cbits);
                ASSERT_EQ(mode.is_valid(),
                          ybits >= 2 && ybits <= 8 && cbits >= 4 && cbits <= (subsampling == yuv420 ? 8 : 9));
                // The lookups below would index outside their tables for these.
                if (!mode.is_valid())
                    continue;
                const sample_expansion_t luma = mode.luma_expansion();
                const sample_expansion_t chroma = mode.chroma_expansion();
                const uint32_t largest_luma = (1u << ybits) - 1;
                const uint32_t largest_chroma = (1u << cbits) - 1;
                EXPECT_EQ(largest_luma * luma.multiplier >> luma.shift, 255u);
                // The expanded luma product stays in the signed range; chroma may use all 16 bits,
                // as 255 * 257 = 65535 does.
                EXPECT_LT(largest_luma * luma.multiplier, 32768u);
                EXPECT_NEAR(largest_chroma * chroma.multiplier >> chroma.shift, 511, 1);
                EXPECT_LT(largest_chroma * chroma.multiplier, 65536u);
            }
        }
    }
    // A number that names no subsampling is refused, even with good bit counts.
    EXPECT_FALSE(pixel_mode_t(subsampling_t(2), 8, 8).is_valid());
}

} // namespace
} // namespace app
