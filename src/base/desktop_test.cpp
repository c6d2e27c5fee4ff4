/*
 * Drives real X programs on a desktop that each test starts for itself and checks the outcome from
 * outside: a pixel's colour, the file that a typed line ends in, the size that xrandr reports.
 */
#include "base/test_desktop.h"

#include <gtest/gtest.h>

// The desktop of the tests itself: others rely on it.
namespace base {
namespace {

TEST(test_desktop, has_a_screen_a_pointer_and_keys) {
    test_desktop_t desktop({640, 480});
    desktop.start_window_manager();
    desktop.run({"xsetroot", "-solid", "#102030"});
    EXPECT_EQ(desktop.pixel({639, 479}), "#102030");

    const std::string written = desktop.path("written");
    const child_process_t terminal =
        desktop.start({"xterm", "-title", "typed", "-e", "head -n 1 >" + written});
    desktop.click(desktop.wait_for_window("typed").center());
    desktop.type("Hello, 7!");
    desktop.press("Return");
    EXPECT_TRUE(eventually([&] { return read_file(written) == "Hello, 7!\n"; }));
    struct stat about {};
    EXPECT_EQ(stat(written.c_str(), &about), 0);
    EXPECT_NE(about.st_uid, 0u) << "programs run as ordinary users";
    // head ends after one line, and xterm closes with the command it runs.
    EXPECT_TRUE(eventually([&] { return !desktop.find_window("typed"); }));
}

TEST(test_desktop, connects_monitors) {
    test_desktop_t desktop({1024, 768}, test_desktop_t::server_t::monitors);
    desktop.connect_monitor("DUMMY1", {"800x600"});
    desktop.set_monitor("DUMMY1", "--mode 800x600 --right-of DUMMY0");
    // Side by side the widths add up, 1024 + 800 = 1824, and the taller monitor gives the height.
    EXPECT_NE(desktop.run({"xrandr"}).find("current 1824 x 768"), std::string::npos);
}

} // namespace
} // namespace base
