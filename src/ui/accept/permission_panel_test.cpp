#include "ui/accept/permission_panel.h"

#include <gtest/gtest.h>

#include "ui/test_windows.h"

namespace app {
namespace {

TEST(permission_panel, has_two_rows_of_five) {
    test_windows();
    permission_panel_t panel([](permission_id_t, bool) {});
    accept_status_t status; // this computer can do all there is
    panel.show(status);
    window_t window({.title = "test"}, column({}, panel));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto place_of = [&](const char* text) { return desktop.wait_for(text).place; };
        const rect_t first = place_of("Allow to take control");
        EXPECT_EQ(place_of("Allow to draw on screen").top, first.top);
        const rect_t next = place_of("Allow to record session"); // the sixth
        EXPECT_GE(next.top, first.bottom);
        EXPECT_EQ(next.left, first.left);
        EXPECT_EQ(place_of("Allow to create VPN tunnels").top, next.top);
        EXPECT_LT(desktop.wait_for_window("test").width(), 330);

        // The others move up for one that isn't there.
        test_windows().thread.send([&] {
            status.permissions[permission_id_t::file_manager].set_supported(false);
            panel.show(status);
        });
        EXPECT_TRUE(eventually([&] { return place_of("Allow to record session").top == first.top; }));
    });
}

} // namespace
} // namespace app
