#include "ui/main/test_main_window.h"

#include "ui/toolkit/gl_area.h"
#include "ui/toolkit/keyboard_grab.h"

#include <X11/XKBlib.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/XTest.h>
#define XK_CYRILLIC
#define XK_LATIN1
#include <X11/keysymdef.h>

namespace app {
namespace {

using hotkeys = main_window_test_t;

// Until the window has them, and the other computer gets them.
void wait_for_keys(test_desktop_t& desktop, test_other_host_t& host) {
    EXPECT_TRUE(eventually([&] {
        desktop.press("a");
        return host.heard().find("-key " + std::to_string(KC_A)) != std::string::npos;
    }));
}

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
        EXPECT_TRUE(eventually([&] { // until the window has the keys
            desktop.press("super");
            return host.heard().find("key 72") != std::string::npos;
        }));
        XSync(menu, True);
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

        // When the layout changes, a desktop looks for its keys anew. One of them has become another Super.
        desktop.run({"setxkbmap", "de", "-option", "caps:super"});
        for (const int key : {super, 66}) {
            XUngrabKey(menu, key, AnyModifier, DefaultRootWindow(menu));
            XGrabKey(menu, key, AnyModifier, DefaultRootWindow(menu), True, GrabModeAsync, GrabModeAsync);
        }
        XSync(menu, False);
        sleep_ms(3000); // until it has taken them anew. The first key counts: it would open the menu
        for (const char* const key : {"66", "133"}) {
            desktop.press(key);
            EXPECT_TRUE(host.hears("-key 72"));
        }
        XSync(menu, False);
        EXPECT_EQ(XPending(menu), 0);
        desktop.run({"setxkbmap", "us", "-option", ""});
        XUngrabKey(menu, 66, AnyModifier, DefaultRootWindow(menu));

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

TEST_F(hotkeys, stay_here_while_the_viewer_only_watches) {
    use_windows([&](test_desktop_t& desktop) {
        constexpr int f12 = 96;
        Display* const own = XOpenDisplay(desktop.display().c_str());
        XGrabKey(own, f12, AnyModifier, DefaultRootWindow(own), True, GrabModeAsync, GrabModeAsync);
        XSync(own, False);
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        wait_for_keys(desktop, host);
        host.set_permission(permission_id_t::input, false);
        EXPECT_TRUE(eventually([&] {
            desktop.press("ctrl+F12");
            return XPending(own) > 0;
        }));
        XCloseDisplay(own);
    });
}

// A text expander lends a letter that the keyboard lacks a key, and takes it back before a busy window looks.
TEST_F(hotkeys, come_with_what_other_programs_type) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        wait_for_keys(desktop, host);
        event_t is_busy, is_typed;
        test_windows().thread.post([&] {
            is_busy.signal();
            is_typed.wait();
        });
        is_busy.wait();
        desktop.run({"xdotool", "type", "--delay", "1000", "ж"}); // half of it for the borrowed key
        is_typed.signal();
        EXPECT_TRUE(host.hears("key " + std::to_string(KC_INVALID))) << host.heard(); // a character alone
    });
}

// Control goes down in another window, and the click into the view means a further file.
TEST_F(hotkeys, count_for_a_click_also_from_another_window) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        const point_t view = desktop.wait_for_window("Kelvane").center();
        const child_process_t paper = desktop.start({"xterm", "-T", "paper", "-geometry", "20x4+0-0"});
        desktop.click(desktop.wait_for_window("paper").center());
        desktop.hold_key("ctrl");
        desktop.click(view);
        const std::string control = "key " + std::to_string(KC_LCTRL);
        EXPECT_TRUE(host.hears(control)) << host.heard();
        EXPECT_TRUE(host.hears("button")) << host.heard();
        desktop.release_key("ctrl");
        EXPECT_TRUE(host.hears("-" + control)) << host.heard();
    });
}

// Somebody looks at his settings, and then goes on working on the other computer, where a click would change
// something.
TEST_F(hotkeys, go_to_the_page_that_is_seen) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::settings); });
        desktop.wait_for("Settings/User Interface");
        desktop.press("a");
        desktop.click(tab.center());
        EXPECT_TRUE(eventually([&] { // until the window has the keys
            desktop.press("b");
            return host.heard().find("-key " + std::to_string(KC_B)) != std::string::npos;
        }));
        EXPECT_EQ(host.heard().find("key " + std::to_string(KC_A) + "\n"), std::string::npos) << host.heard();
    });
}

// He changes to another session's window, and that hears of it before the last one does.
TEST(keyboard_grab, gets_what_another_window_still_has) {
    test_windows();
    constexpr int super = 133;
    const auto open = [] { return XOpenDisplay(test_windows().desktop.display().c_str()); };
    Display *const menu = open(), *const last = open();
    XGrabKey(menu, super, AnyModifier, DefaultRootWindow(menu), True, GrabModeAsync, GrabModeAsync);
    XSync(menu, False);
    int major = 2, minor = 0;
    XIQueryVersion(last, &major, &minor);
    XIGrabModifiers modifiers = {.modifiers = static_cast<int>(XIAnyModifier), .status = 0};
    unsigned char bits[XIMaskLen(XI_KeyRelease)] = {};
    XISetMask(bits, XI_KeyPress);
    XIEventMask mask = {.deviceid = XIAllMasterDevices, .mask_len = sizeof(bits), .mask = bits};
    ASSERT_EQ(XIGrabKeycode(last,
                            XIAllMasterDevices,
                            super,
                            DefaultRootWindow(last),
                            XIGrabModeAsync,
                            XIGrabModeAsync,
                            True,
                            &mask,
                            1,
                            &modifiers),
              0);

    gl_area_t area;
    window_t window({.title = "view", .size = {300, 200}}, area);
    keyboard_grab_t grab(area);
    bool has_super = false; // for the windows' thread
    area.on_key([&](const area_key_t& key) {
        has_super |= key.keycode == super;
        return true;
    });
    window.show();
    grab.take_first_keys(true);
    XCloseDisplay(last);
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(desktop.wait_for_window("view").center());
        EXPECT_TRUE(eventually([&] {
            desktop.press("super");
            bool has_it = false;
            test_windows().thread.send([&] { has_it = has_super; });
            return has_it;
        }));
    });
    XCloseDisplay(menu);
}

// While Shift is held, too, which is one of the keys that the view takes.
TEST(keyboard_grab, leaves_each_layout_its_letters) {
    test_windows();
    gl_area_t area;
    window_t window({.title = "view", .size = {300, 200}}, area);
    keyboard_grab_t grab(area);
    std::vector<uint32_t> keysyms;
    area.on_key([&](const area_key_t& key) {
        if (key.is_down && !key.is_modifier)
            keysyms.push_back(key.keyval);
        return true;
    });
    window.show();
    grab.take_first_keys(true);
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(desktop.wait_for_window("view").center());
        desktop.run({"setxkbmap", "us,ru"});
        Display* const keyboard = XOpenDisplay(desktop.display().c_str());
        constexpr int shift = 50, key_a = 38;
        for (const unsigned layout : {0, 1}) {
            XkbLockGroup(keyboard, XkbUseCoreKbd, layout);
            for (const int key : {key_a, -key_a, shift, key_a, -key_a, -shift})
                XTestFakeKeyEvent(keyboard, static_cast<unsigned>(std::abs(key)), key > 0, 0);
            XSync(keyboard, False);
        }
        XCloseDisplay(keyboard);
        const std::vector<uint32_t> expected = {XK_a, XK_A, XK_Cyrillic_ef, XK_Cyrillic_EF};
        std::vector<uint32_t> last;
        EXPECT_TRUE(eventually([&] {
            test_windows().thread.send([&] { last = keysyms; });
            return last.size() == expected.size();
        }));
        EXPECT_EQ(last, expected);
        desktop.run({"setxkbmap", "us"});
    });
}

// He holds Control for a click there, and goes on writing.
TEST(keyboard_grab, ends_with_a_turn_to_another_window) {
    test_windows();
    gl_area_t area;
    window_t window({.title = "view", .size = {300, 200}}, area);
    keyboard_grab_t grab(area);
    std::atomic<bool> has_focus = false;
    std::atomic<int> keys = 0;
    area.on_focus([&](bool has_it) {
        grab.take_first_keys(has_it);
        has_focus = has_it;
    });
    area.on_key([&](const area_key_t&) { return ++keys > 0; });
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const std::string file = desktop.path("written");
        const child_process_t paper =
            desktop.start({"xterm", "-T", "paper", "-geometry", "20x4+0-0", "-e", "cat >" + file});
        desktop.wait_for_window("paper");
        desktop.click(desktop.wait_for_window("view").center());
        EXPECT_TRUE(eventually([&] { // until the window has the keys
            desktop.press("a");
            return has_focus && keys > 0;
        }));
        desktop.hold_key("ctrl");
        desktop.search({"--onlyvisible", "--name", "^paper$", "windowfocus"});
        EXPECT_TRUE(eventually([&] { return !has_focus; }));
        desktop.press("b");
        desktop.release_key("ctrl");
        desktop.press("shift+b");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return read_file(file).ends_with("\2B\n"); })) << read_file(file);
    });
}

} // namespace
} // namespace app
