/*
 * Makes pairs of frames whose movement is known and compares it with what the detector says. Noise
 * has hardly two places alike, so it shows how far the search reaches and how a pattern is
 * followed over several frames. Drawn lines of strokes on white stand for text, and still, plain
 * or small pictures have to give (0, 0).
 */
#include "display/scroll_detector.h"

#include <gtest/gtest.h>

#include "display/test_pictures.h"

namespace app {
namespace {

constexpr extent_t size = {640, 480};

// A window whose content moves while the rest stands still.
class scrolled_screen_t {
public:
    // What the detector says of the next frame.
    point_t scroll(point_t by, uint64_t now_ms) {
        // This refers to the same pixels as the screen, so the screen needs a copy of its own
        // before anything is drawn. Otherwise the old frame would change too.
        const surface_t last = screen_;
        screen_ = copy_of(last);
        // Finds what stays in the window. For (0, -60) the window moves to {100, -20, 600, 380}
        // and is cut to {100, 40, 600, 380}. Moved back, it is the source {100, 100, 600, 440},
        // which goes to (100, 40). The lowest 60 rows keep the new noise.
        rect_t kept = window;
        kept.offset_point(by);
        rect_intersect(kept, window, &kept);
        draw_noise(screen_, window, random_);
        kept.offset_point(-by);
        screen_.copy_rect(last, kept, kept.top_left() + by);
        return detector_.detect(last, screen_, changed_blocks(last, screen_), now_ms);
    }

private:
    static constexpr rect_t window = {100, 40, 600, 440};

    std::mt19937 random_{7};
    surface_t screen_ = noise_surface(size);
    scroll_detector_t detector_;
};

TEST(scroll_detector, tells_how_far_content_has_moved) {
    // The search finds 64 pixels each way, and straight up or down 128. So (0, -128) and (-64, 64)
    // lie just at its limits.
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
    // A pause doesn't renew the time of the last movement, which stays 1030. At 1200 only 170 ms
    // have passed, less than the 250 after which the pattern is dropped. At 9000 a new one has to
    // be taken.
    EXPECT_EQ(screen.scroll({0, 0}, 1060), point_t());
    EXPECT_EQ(screen.scroll({0, 70}, 1200), (point_t{0, 70}));
    EXPECT_EQ(screen.scroll({10, 0}, 9000), (point_t{10, 0}));
}

// Most of a text's pixels look alike, and so do many of its places.
TEST(scroll_detector, follows_thin_writing_on_a_plain_page) {
    const auto page_from = [](int32_t first_line) {
        surface_t page(size, pixel_format_t::x8r8g8b8);
        std::memset(page.row(0), 255, static_cast<size_t>(page.stride()) * size.height);
        for (int32_t line = 0; line < size.height / 16; ++line) {
            std::minstd_rand random(static_cast<uint32_t>(first_line + line + 1));
            for (int32_t x = 0; x < size.width; x += 1 + static_cast<int32_t>(random() % 12)) {
                // A stroke starts at 2 to 5 and ends at 12 at most, so it stays within the 16 rows
                // of its line.
                for (uint32_t y = 2 + random() % 4, end = y + random() % 8; y < end; ++y)
                    std::memset(page.pixel(x, line * 16 + static_cast<int32_t>(y)), 0, 4);
            }
        }
        return page;
    };
    for (const int32_t lines : {1, 3, -5}) {
        const surface_t last = page_from(100);
        const surface_t next = page_from(100 + lines);
        EXPECT_EQ(scroll_detector_t().detect(last, next, changed_blocks(last, next), 1000),
                  (point_t{0, -16 * lines}));
    }
}

TEST(scroll_detector, tells_nothing_of_still_plain_or_small_pictures) {
    scroll_detector_t detector;
    block_map_t changed(size);
    const surface_t picture = noise_surface(size);
    EXPECT_EQ(detector.detect(picture, copy_of(picture), changed, 0), point_t());
    // Now the blocks claim a change, and a pattern is taken. It is found where it was, which
    // doesn't count as movement.
    changed.fill();
    EXPECT_EQ(detector.detect(picture, copy_of(picture), changed, 0), point_t());

    surface_t plain(size, pixel_format_t::x8r8g8b8);
    std::memset(plain.row(0), 200, static_cast<size_t>(plain.stride()) * size.height);
    // No pixel differs from the background here, so there is no landmark and no pattern.
    EXPECT_EQ(detector.detect(plain, copy_of(plain), changed, 0), point_t());

    // One row of blocks is less than the four that a pattern needs.
    const surface_t small = noise_surface({63, 10});
    block_map_t small_changes(small.size());
    small_changes.fill();
    EXPECT_EQ(detector.detect(small, copy_of(small), small_changes, 0), point_t());
}

} // namespace
} // namespace app
