#include "display/screen_layout.h"

#include <gmock/gmock.h>

#include <atomic>
#include <csignal>

#include "base/test_desktop.h"

namespace app {
namespace {

std::vector<int32_t> lefts(const screen_layout_t& layout) {
    std::vector<int32_t> result;
    for (const monitor_t& monitor : layout.monitors())
        result.push_back(monitor.rect.left);
    return result;
}

TEST(screen_layout, lists_monitors_from_left_to_right_and_finds_them) {
    const extent_t size{1920, 1080};
    const screen_layout_t layout(
        {{.name = "crtc_66", .rect = {point_t{1920, 0}, size}}, {.name = "crtc_65", .rect = rect_t(size)}});
    EXPECT_THAT(lefts(layout), testing::ElementsAre(0, 1920));
    EXPECT_EQ(layout.primary().name, "crtc_66") << "the server's first, where the desktop has none";
    EXPECT_EQ(layout.index_of(""), 1u);
    EXPECT_EQ(layout.index_of("crtc_65"), 0u);
    EXPECT_EQ(layout.index_of("crtc_6"), 0u);
    EXPECT_EQ(layout.find("crtc_6"), nullptr);
    EXPECT_EQ(layout.find("")->name, "crtc_66");
    EXPECT_EQ(layout.at(1)->name, "crtc_66");
    EXPECT_EQ(layout.at(2), nullptr);
}

TEST(x_screen, follows_its_monitors) {
    test_desktop_t desktop({1024, 768}, test_desktop_t::server_t::monitors);
    x_dispatcher_t x11;
    screen_t screen(x11);
    std::atomic<size_t> told = 0;
    screen.add_listener({&told, [&](const screen_layout_t& layout) { told = layout.monitors().size(); }});
    EXPECT_EQ(told, 1u);
    const string_t first = screen.layout().primary().name;

    desktop.connect_monitor("DUMMY1", {"800x600"});
    desktop.set_monitor("DUMMY1", "--mode 800x600 --left-of DUMMY0 --primary");
    EXPECT_TRUE(eventually([&] { return told == 2 && lefts(screen.layout()) == std::vector{0, 800}; }));
    EXPECT_TRUE(eventually([&] { return screen.layout().index_of(first) == 1; }));
    EXPECT_TRUE(eventually([&] { return screen.layout().primary().name != first; }));

    desktop.set_monitor("DUMMY1", "--off");
    EXPECT_TRUE(eventually([&] { return told == 1; }));
    screen.remove_listener(&told);
}

TEST(x_screen, gives_a_monitor_a_mode_that_fits_and_its_own_one_back) {
    test_desktop_t desktop({1600, 1200}, test_desktop_t::server_t::monitors);
    // The only mode that fits 1500 x 1000 exactly is another monitor's.
    desktop.run({"xrandr",
                 "--newmode",
                 "1500x1000",
                 "100",
                 "1500",
                 "1510",
                 "1520",
                 "1600",
                 "1000",
                 "1001",
                 "1002",
                 "1010"});
    desktop.connect_monitor("DUMMY1", {"1500x1000"});
    x_dispatcher_t x11;
    const auto size = [&](const screen_t& screen) { return screen.layout().primary().rect.extent(); };
    {
        screen_t screen(x11);
        const struct {
            extent_t wanted, given;
        } cases[] = {{{1280, 1024}, {1280, 1024}}, {{64, 64}, {1280, 1024}}, {{1500, 1000}, {1400, 900}}};
        for (const auto& [wanted, given] : cases) {
            EXPECT_TRUE(screen.fit_mode("", wanted));
            EXPECT_TRUE(eventually([&] { return size(screen) == given; }))
                << wanted.width << ": " << size(screen).width << "x" << size(screen).height;
        }
        EXPECT_FALSE(screen.fit_mode("crtc_1", {1280, 1024}));
        EXPECT_FALSE(screen.restore_mode("crtc_1"));
        EXPECT_TRUE(screen.fit_mode("", {800, 600}));
        EXPECT_TRUE(eventually([&] { return size(screen) == extent_t(800, 600); }));
        for (int times = 0; times < 2; ++times) {
            EXPECT_TRUE(screen.restore_mode(""));
            EXPECT_TRUE(eventually([&] { return size(screen) == extent_t(1600, 1200); }));
        }
        EXPECT_TRUE(screen.fit_mode("", {800, 600}));
        screen.restore_modes();
        EXPECT_TRUE(eventually([&] { return size(screen) == extent_t(1600, 1200); }));
        EXPECT_TRUE(screen.fit_mode("", {1500, 1000}));
        // As a desktop does that has adapted to the monitor: the old mode needs a larger screen again.
        desktop.run({"xrandr", "--fb", "1400x900"});
    }
    EXPECT_EQ(size(screen_t(x11)), (extent_t{1600, 1200}));
}

TEST(x_screen, leaves_a_monitor_the_mode_that_its_user_has_chosen_since) {
    test_desktop_t desktop({1600, 1200}, test_desktop_t::server_t::monitors);
    x_dispatcher_t x11;
    screen_t screen(x11);
    const auto has_size = [&](extent_t size) {
        return eventually([&] { return screen.layout().primary().rect.extent() == size; });
    };
    EXPECT_TRUE(screen.fit_mode("", {800, 600}));
    EXPECT_TRUE(has_size({800, 600}));
    desktop.set_monitor("DUMMY0", "--mode 1280x1024");
    EXPECT_TRUE(has_size({1280, 1024}));
    screen.restore_modes();
    EXPECT_EQ(screen_t(x11).layout().primary().rect.extent(), (extent_t{1280, 1024}));
}

TEST(x_screen, gives_a_monitor_the_mode_back_that_a_killed_process_has_changed) {
    test_desktop_t desktop({1600, 1200}, test_desktop_t::server_t::monitors);
    for (const bool has_chosen_since : {false, true}) {
        child_process_t process([] {
            x_dispatcher_t x11;
            screen_t screen(x11);
            return screen.fit_mode("", {1280, 1024}) ? raise(SIGKILL) : 1;
        });
        EXPECT_EQ(process.wait(), 128 + SIGKILL);
        x_dispatcher_t x11;
        const auto size = [&] { return screen_t(x11).layout().primary().rect.extent(); };
        EXPECT_EQ(size(), (extent_t{1280, 1024}));
        if (has_chosen_since)
            desktop.set_monitor("DUMMY0", "--mode 800x600");
        undo_fit_mode(x11);
        EXPECT_EQ(size(), has_chosen_since ? extent_t(800, 600) : extent_t(1600, 1200));
    }
}

TEST(x_screen, is_one_monitor_where_none_is_known) {
    test_desktop_t desktop({1024, 768}, test_desktop_t::server_t::monitors);
    desktop.set_monitor("DUMMY0", "--off");
    x_dispatcher_t x11;
    const screen_layout_t layout = screen_t(x11).layout();
    EXPECT_EQ(layout.monitors().size(), 1u);
    EXPECT_EQ(layout.primary().name, "crtc_0");
    EXPECT_FALSE(layout.primary().rect.is_empty());
}

} // namespace
} // namespace app
