/*
 * Checks with given times, not a clock, how frames become rates: once a tile and frame, divided by
 * the time that really passed, and falling to zero without frames.
 */
#include "display/change_rate_map.h"

#include <gtest/gtest.h>

namespace app {
namespace {

TEST(change_rate_map, counts_the_frames_in_which_a_tile_changed) {
    const extent_t size = {200, 100};
    change_rate_map_t rates(size, 5000);
    EXPECT_EQ(rates.columns(), 4u);
    EXPECT_EQ(rates.rows(), 2u);
    block_map_t video(size), both(size);
    // Both marks lie in tile (1, 0), which must still count once a frame.
    video.row(0)[4] = video.row(3)[7] = 255; // one tile
    both.fill();
    // Every third frame, 10 of 30, marks all tiles; the last comes at 5870.
    for (uint64_t i = 0; i < 30; ++i)
        rates.count(i % 3 == 0 ? both : video, 5000 + i * 30);
    rates.end_period(5999);
    EXPECT_EQ(rates.value(1, 0), 0); // the period isn't over

    rates.end_period(6500);
    EXPECT_FLOAT_EQ(rates.value(1, 0), 20); // 30 in a second and a half
    EXPECT_FLOAT_EQ(rates.value(3, 1), 10 / 1.5f);
}

TEST(change_rate_map, falls_when_the_picture_stands_still) {
    const extent_t size = {64, 64};
    change_rate_map_t rates(size, 0);
    block_map_t changed(size);
    changed.fill();
    // The frame at 1000 ends the first period with 50 counted, then is itself the only one of the
    // second.
    for (uint64_t ms = 0; ms <= 1000; ms += 20)
        rates.count(changed, ms);
    EXPECT_FLOAT_EQ(rates.value(0, 0), 50);
    rates.end_period(1999);
    EXPECT_FLOAT_EQ(rates.value(0, 0), 50);
    rates.end_period(2000);
    EXPECT_FLOAT_EQ(rates.value(0, 0), 1);
    rates.end_period(3000);
    EXPECT_FLOAT_EQ(rates.value(0, 0), 0);
}

} // namespace
} // namespace app
