#include "channels/whiteboard/whiteboard_pen.h"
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
        desktop.wait_for("Erase All");
        take_picture("whiteboard");
        rect_t color = desktop.find("Erase All")->place; // stands above it
        color.offset(0, 29);
        desktop.click(color.center());
        sleep_ms(300);
        take_picture("colors of the whiteboard");
        desktop.press("Escape");
    });
}

} // namespace
} // namespace app
