#include "ui/main/test_main_window.h"

#include <X11/Xlib.h>

namespace app {
namespace {

using hotkeys = main_window_test_t;

// The viewer's own desktop opens a menu when Super goes down, and changes windows with Alt + Tab.
TEST_F(hotkeys, reach_the_other_computer) {
    use_windows([&](test_desktop_t& desktop) {
        constexpr int super = 133, mute = 121;
        Display* const menu = XOpenDisplay(desktop.display().c_str());
        for (const int key : {super, mute})
            XGrabKey(menu, key, AnyModifier, DefaultRootWindow(menu), True, GrabModeAsync, GrabModeAsync);
        XSync(menu, False);

        settings.add_file_layer(layer_id_t::user, desktop.path("user.conf").c_str(), 0600);
        test_other_host_t& host = call();
        host.let_in({.capabilities = peer::capability_flags_t::of(peer::capability_t::keyboard2)},
                    {permission_id_t::input});
        wait_for_picture();
        for (int i = 0; i < 3; ++i) {
            desktop.press("super");
            EXPECT_TRUE(host.hears("key 72"));
            EXPECT_TRUE(host.hears("-key 72"));
            desktop.press("alt+Tab");
            EXPECT_TRUE(host.hears("key 73"));
            EXPECT_TRUE(host.hears("key 32"));
            EXPECT_TRUE(host.hears("-key 73"));
        }
        EXPECT_EQ(XPending(menu), 0);
        desktop.press("XF86AudioMute"); // which no other computer knows
        EXPECT_TRUE(eventually([&] { return XPending(menu) > 0; }));
        XSync(menu, True);

        settings.write(layer_id_t::user, "kl.image.suppress_keys", "false"); // "Transmit hotkeys"
        EXPECT_TRUE(eventually([&] {
            desktop.press("super");
            return XPending(menu) > 0;
        }));
        XCloseDisplay(menu);
    });
}

} // namespace
} // namespace app
