#include "feature/first_sight.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/threads/test_support.h"
#include "display/test_pictures.h"

namespace app {
namespace {

TEST(first_sight, waits_until_the_screen_has_changed_and_is_still) {
    std::atomic<int> calls = 0;
    first_sight_t sight;
    sight.call_when_still({&calls, [&] { ++calls; }});
    EXPECT_EQ(calls, 1); // nothing changes

    frame_producer_t screen("screen");
    screen.submit(noise_surface({64, 64}));
    sight.begin(screen.create_consumer());
    sight.call_when_still({&calls, [&] { ++calls; }});
    int another = 0;
    sight.call_when_still({&another, [&] { ++another; }});
    sight.forget(&another);

    // A slow fade: the wallpaper is never still for long enough, unless this thread has to wait itself.
    const stopwatch_t time;
    bool has_waited = false;
    surface_t frame = noise_surface({64, 64});
    std::mt19937 random(1);
    while (time.elapsed() < 1'200'000) {
        const stopwatch_t since_frame;
        frame = copy_of(frame);
        draw_noise(frame, rect_t({64, 64}), random);
        screen.submit(frame);
        sleep_ms(10);
        has_waited |= since_frame.elapsed() > 100'000;
        EXPECT_TRUE(calls == 1 || has_waited);
    }
    EXPECT_TRUE(eventually([&] { return calls == 2; }));
    EXPECT_EQ(another, 0);
    sight.call_when_still({&calls, [&] { ++calls; }});
    EXPECT_EQ(calls, 3);
}

TEST(first_sight, comes_though_windows_cover_it_all) {
    std::atomic<int> calls = 0;
    first_sight_t sight;
    frame_producer_t screen("screen");
    screen.submit(noise_surface({64, 64}));
    sight.begin(screen.create_consumer());
    sight.call_when_still({&calls, [&] { ++calls; }});
    EXPECT_EQ(calls, 0);
    EXPECT_TRUE(eventually([&] { return calls == 1; }));
}

} // namespace
} // namespace app
