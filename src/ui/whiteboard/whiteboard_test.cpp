#include "channels/whiteboard/whiteboard_pen.h"
#include "ui/main/test_main_window.h"

namespace app {
namespace {

class whiteboard_tools : public main_window_test_t {
protected:
    whiteboard_tools() { features.push_back(feature<whiteboard_pen_t>()); }
};

TEST_F(whiteboard_tools, stand_beside_the_picture_while_he_may_draw) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        EXPECT_FALSE(desktop.shows("Whiteboard"));
        host.set_permission(permission_id_t::whiteboard, true);
        desktop.click("Whiteboard");
        desktop.wait_for("Erase All");
        desktop.click("Close");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Erase All"); }));
        desktop.click("Whiteboard");
        desktop.wait_for("Erase All");
        host.set_permission(permission_id_t::whiteboard, false);
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Erase All") && !desktop.shows("Whiteboard"); }));
    });
}

struct low_screen_t {
    low_screen_t() { test_screen = {1024, 400}; }
};
class whiteboard_on_a_low_screen : low_screen_t, public whiteboard_tools {};

TEST_F(whiteboard_on_a_low_screen, has_all_tools_within_reach) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::whiteboard});
        wait_for_picture();
        desktop.click("Whiteboard");
        const point_t tools = desktop.wait_for("Line").place.center();
        EXPECT_FALSE(desktop.shows("Erase All"));
        for (int i = 0; i < 20; ++i)
            desktop.click(tools, 5); // the wheel
        desktop.wait_for("Erase All");
    });
}

} // namespace
} // namespace app
