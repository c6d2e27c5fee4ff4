#include "display/tile_cache.h"

#include <gtest/gtest.h>

namespace app {
namespace {

TEST(tile_cache, gives_the_number_away_that_was_not_needed_for_longest) {
    tile_cache_t cache;
    cache.clear(3);
    const auto expect = [&](uint64_t hash, uint16_t id, bool is_known) {
        const auto place = cache.place(hash);
        EXPECT_EQ(place.id, id) << hash;
        EXPECT_EQ(place.is_known, is_known) << hash;
    };
    for (const uint16_t id : {0, 1, 2}) {
        expect(10u + id, id, false);
        expect(10u + id, id, false); // the viewer has it from the next frame on
        cache.commit();
    }

    expect(10, 0, true);
    expect(13, 1, false);
    expect(11, 1, true); // until the frame ends
    cache.commit();
    EXPECT_FALSE(cache.find(11));
    EXPECT_EQ(cache.find(13), 1);

    for (const uint16_t id : {2, 0, 1, int{spare_id}}) // one frame has used them all
        expect(20u + id, id, false);
    cache.commit();
    EXPECT_FALSE(cache.find(10));
    EXPECT_FALSE(cache.find(20u + spare_id));
    EXPECT_EQ(cache.find(22), 2);
}

} // namespace
} // namespace app
