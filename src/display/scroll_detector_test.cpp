#include "display/scroll_detector.h"

#include <gtest/gtest.h>

#include "display/block_hash_map.h"
#include "display/test_pictures.h"

namespace app {
namespace {

constexpr extent_t size = {640, 480};

// A window whose content moves while the rest stands still.
class scrolled_screen_t {
public:
    scrolled_screen_t() { hashes_.update(screen_); }

    // What the detector says of the next frame.
    point_t scroll(point_t by, uint64_t now_ms) {
        const surface_t last = screen_;
        screen_ = copy_of(last);
        rect_t kept = window;
        kept.offset_point(by);
        rect_intersect(kept, window, &kept);
        draw_noise(screen_, window, random_);
        kept.offset_point(-by);
        screen_.copy_rect(last, kept, kept.top_left() + by);
        return detector_.detect(last, screen_, hashes_.update(screen_), now_ms);
    }

private:
    static constexpr rect_t window = {100, 40, 600, 440};

    std::mt19937 random_{7};
    surface_t screen_ = noise_surface(size);
    block_hash_map_t hashes_;
    scroll_detector_t detector_;
};

TEST(scroll_detector, tells_how_far_content_has_moved) {
    const point_t movements[] = {{0, -60}, {0, 100}, {0, -128}, {3, 0}, {-64, 64}, {0, -1}, {17, -40}};
    for (const point_t movement : movements) {
        scrolled_screen_t screen;
        EXPECT_EQ(screen.scroll(movement, 1000), movement) << movement.x << " " << movement.y;
    }
    EXPECT_EQ(scrolled_screen_t().scroll({0, 150}, 1000), point_t()); // too far
}

TEST(scroll_detector, follows_a_page_that_pauses_and_turns) {
    scrolled_screen_t screen;
    EXPECT_EQ(screen.scroll({0, -30}, 1000), (point_t{0, -30}));
    EXPECT_EQ(screen.scroll({0, -45}, 1030), (point_t{0, -45}));
    EXPECT_EQ(screen.scroll({0, 0}, 1060), point_t());
    EXPECT_EQ(screen.scroll({0, 70}, 1200), (point_t{0, 70}));
    EXPECT_EQ(screen.scroll({10, 0}, 9000), (point_t{10, 0}));
}

TEST(scroll_detector, tells_nothing_of_still_plain_or_small_pictures) {
    scroll_detector_t detector;
    block_map_t changed(size);
    const surface_t picture = noise_surface(size);
    EXPECT_EQ(detector.detect(picture, copy_of(picture), changed, 0), point_t());
    changed.fill();
    EXPECT_EQ(detector.detect(picture, copy_of(picture), changed, 0), point_t());

    surface_t plain(size, pixel_format_t::x8r8g8b8);
    std::memset(plain.row(0), 200, static_cast<size_t>(plain.stride()) * size.height);
    EXPECT_EQ(detector.detect(plain, copy_of(plain), changed, 0), point_t());

    const surface_t small = noise_surface({63, 10});
    block_map_t small_changes(small.size());
    small_changes.fill();
    EXPECT_EQ(detector.detect(small, copy_of(small), small_changes, 0), point_t());
}

} // namespace
} // namespace app
