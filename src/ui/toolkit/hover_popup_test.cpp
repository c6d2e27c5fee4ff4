#include "ui/toolkit/hover_popup.h"

#include <gtest/gtest.h>

#include "ui/test_windows.h"
#include "ui/toolkit/toggle.h"

namespace app {
namespace {

// With large letters, all rights together are higher than a laptop's screen.
TEST(hover_popup, leads_to_its_end_on_a_low_screen) {
    test_windows();
    std::vector<std::unique_ptr<check_box_t>> boxes;
    column_t rights({.spacing = 4, .border = 10, .panel = framed});
    for (int i = 1; i <= 60; ++i) {
        boxes.push_back(std::make_unique<check_box_t>(string_format("Right %i", i)));
        rights.add(*boxes.back());
    }
    hover_popup_t more("more...", rights);
    window_t window({.title = "test", .size = {300, 200}}, column({}, more, filler()));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("more...");
        const rect_t first = desktop.wait_for("Right 1").place;
        EXPECT_GE(first.top, 0);
        EXPECT_TRUE(eventually([&] { // by the wheel
            desktop.move(first.center());
            desktop.run({"xdotool", "click", "--repeat", "10", "5"});
            return desktop.shows("Right 60");
        }));
        desktop.click("Right 60");
        EXPECT_TRUE(eventually([&] {
            bool is_on = false;
            test_windows().thread.send([&] { is_on = boxes.back()->is_on(); });
            return is_on;
        }));
    });
}

TEST(hover_popup, is_used_by_keys) {
    test_windows();
    std::atomic<bool> is_on = false;
    check_box_t box("inside", [&] { is_on = !is_on; });
    hover_popup_t more("more", box);
    window_t window({.title = "test", .size = {200, 100}}, column({.border = 20}, more));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.move({1000, 700});
        desktop.turn_to("test");
        test_windows().thread.send([&] { more.grab_focus(); });
        for (const bool wanted : {true, false}) {
            desktop.press("Return");
            desktop.wait_for("inside");
            EXPECT_TRUE(eventually([&] {
                return desktop.run({"sh", "-c", "xdotool getactivewindow getwindowname || true"}) != "test\n";
            }));
            desktop.press("space");
            EXPECT_TRUE(eventually([&] { return is_on == wanted; }));
            desktop.press("Escape");
            EXPECT_TRUE(eventually([&] { return !desktop.shows("inside"); }));
            desktop.turn_to("test");
        }
        desktop.move(desktop.wait_for("more").place.center()); // as before
        desktop.wait_for("inside");
    });
}

} // namespace
} // namespace app
