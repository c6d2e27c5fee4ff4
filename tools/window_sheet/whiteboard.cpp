/*
 * Opens the whiteboard in a session that has the right to it, and pictures its tools and the
 * choice of colours.
 */
#include "channels/whiteboard/whiteboard_pen.h"
#include "ui/toolkit/scale.h"
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

TEST_F(viewer_windows, whiteboard) {
    features.push_back(feature<whiteboard_pen_t>());
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::whiteboard});
        wait_for_picture();
        desktop.click("Whiteboard");
        scroll_to(desktop, "Erase All", "Line");
        // scroll_to() may end without having found the text, so this wait comes before find()
        // looks it up.
        desktop.wait_for("Erase All");
        take_picture("whiteboard");
        const rect_t above = desktop.find("Erase All")->place;
        // The colour is reached by its distance below "Erase All", which grows with the scale.
        desktop.click(above.center() + point_t{0, scaled(29)}); // the colour
        sleep_ms(300);
        take_picture("colors of the whiteboard");
        desktop.press("Escape");
    });
}

} // namespace
} // namespace app
