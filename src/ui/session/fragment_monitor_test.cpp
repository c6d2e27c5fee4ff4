#include "recordings/test_film.h"
#include "ui/main/test_main_window.h"

namespace app {
namespace {

using fragment_window = main_window_test_t;

constexpr char title[] = "Fragment monitor";

// A picture of which the viewer has nothing yet.
void show_new_picture(test_other_host_t& host) {
    peer::stream_control_t anew;
    anew.flags = peer::stream_control_t::reset;
    anew.number = UINT8_MAX;
    host.say(anew);
    tell_new_picture({640, 400}, [&](const peer::record_t& record) { host.say(record); });
}

TEST_F(fragment_window, tells_how_each_tile_has_come) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        desktop.click("Display settings");
        desktop.wait_for("Shrink");
        EXPECT_FALSE(desktop.shows(title)) << "only for who looks for faults";
        desktop.press("Escape");

        settings.put(layer_id_t::system, "kl.trace.level", "6");
        desktop.click("Display settings");
        desktop.click(title);
        desktop.wait_for_window(title);
        show_new_picture(host);
        EXPECT_TRUE(eventually([&] { // all of it is new: the picture above, its colours below
            desktop.turn_to(title);
            const rect_t place = desktop.wait_for_window(title);
            const int32_t x = place.left + place.width() / 2, quarter = place.height() / 4;
            return desktop.pixel({x, place.top + quarter}) == "#FF1900" &&
                   desktop.pixel({x, place.bottom - quarter}) == "#FF1900";
        }));
        desktop.press("alt+F4");
        EXPECT_TRUE(eventually([&] { return !desktop.find_window(title); }));
        desktop.click("Display settings");
        desktop.click(title);
        desktop.wait_for_window(title); // it goes with the session
    });
}

} // namespace
} // namespace app
