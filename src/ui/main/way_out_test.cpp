#include "ui/main/test_main_window.h"
#include "ui/test_spoken.h"

#include <X11/XKBlib.h> // behind the others: it defines their words

namespace app {
namespace {

// Whoever has no mouse, in a session that gets all his keys.
class way_out : public main_window_test_t {
protected:
    void begin(test_desktop_t& desktop) {
        host_ = &call();
        host_->let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        desktop.turn_to("Kelvane");
    }
    // Whether the other computer has the keyboard.
    static bool is_over_there(test_desktop_t& desktop, bool wanted = true) {
        return eventually([&] {
            const auto title = desktop.run({"sh", "-c", "xdotool getactivewindow getwindowname || true"});
            return !title.empty() &&
                   (title == "Kelvane - Ctrl + Alt brings your keyboard back to this window\n") == wanted;
        });
    }
    static void press_both(test_desktop_t& desktop, const char* between = nullptr) {
        desktop.hold_key("Control_L");
        desktop.hold_key("Alt_L");
        if (between)
            desktop.press(between);
        desktop.release_key("Alt_L");
        desktop.release_key("Control_L");
    }

    test_other_host_t* host_ = nullptr;
};

TEST_F(way_out, leads_to_the_tools_and_back) {
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        EXPECT_TRUE(is_over_there(desktop));
        press_both(desktop, "x");
        EXPECT_TRUE(host_->hears("key " + std::to_string(KC_X)));
        EXPECT_TRUE(is_over_there(desktop));

        press_both(desktop);
        EXPECT_TRUE(is_over_there(desktop, false));
        desktop.press("Escape");
        EXPECT_TRUE(is_over_there(desktop));
        press_both(desktop);
        EXPECT_TRUE(is_over_there(desktop, false));
        desktop.press("ctrl+w"); // over the other screen it would travel
        desktop.wait_for("Remote Device");
    });
}

TEST_F(way_out, stays_in_place_from_call_to_call) {
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        const rect_t before = desktop.wait_for("Actions").place;
        host_->tell(local::end_t(result_t(result_closed)));
        desktop.wait_for("Retry");
        begin(desktop);
        EXPECT_EQ(desktop.wait_for("Actions").place, before);
    });
}

TEST_F(way_out, leads_back_to_a_dialog) {
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        host_->tell(peer::notice_kind_t::cannot_capture);
        desktop.wait_for("OK");
        press_both(desktop);
        desktop.press("Return");
        desktop.wait_for("Take screenshot");
        desktop.press("Escape");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Take screenshot"); }));
        desktop.press("Return"); // does nothing yet, since the button ends the session
        desktop.press("Tab");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("OK"); }));
    });
}

// Many desktops open a terminal by Control + Alt + T.
TEST_F(way_out, is_no_command_of_the_desktop) {
    use_windows([&](test_desktop_t& desktop) {
        host_ = &call();
        host_->let_in(peer::own_version_record(), {}); // he only watches, and sends no keys
        wait_for_picture();
        desktop.turn_to("Kelvane");
        constexpr xcb_keycode_t t_key = 28;
        const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> manager(
            xcb_connect(desktop.display().c_str(), nullptr), xcb_disconnect);
        const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(manager.get())).data->root;
        constexpr uint8_t async = XCB_GRAB_MODE_ASYNC;
        EXPECT_EQ(xcb_request_check(
                      manager.get(),
                      xcb_grab_key_checked(manager.get(), 0, root, XCB_MOD_MASK_ANY, t_key, async, async)),
                  nullptr);
        press_both(desktop, "t");
        press_both(desktop, "x"); // by now, the first ones have been handled
        EXPECT_TRUE(is_over_there(desktop));
        press_both(desktop);
        EXPECT_TRUE(is_over_there(desktop, false));
    });
}

// Beside them, a click and the wheel mean something over there, too.
TEST_F(way_out, is_no_use_of_the_pointer) {
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        for (const int button : {1, 3, 6}) { // the window manager would take 4 and 5
            desktop.hold_key("Control_L");
            desktop.hold_key("Alt_L");
            desktop.click(point_t{500, 400}, button);
            desktop.release_key("Alt_L");
            desktop.release_key("Control_L");
            press_both(desktop, "x"); // by now, the first ones have been handled
            ASSERT_TRUE(is_over_there(desktop)) << button;
        }
    });
}

void set_sticky_keys(const test_desktop_t& desktop, bool on) {
    Display* const display = XOpenDisplay(desktop.display().c_str());
    XkbChangeEnabledControls(display, XkbUseCoreKbd, XkbStickyKeysMask, on ? XkbStickyKeysMask : 0);
    XCloseDisplay(display);
}

// Who can't press two keys at once.
TEST_F(way_out, leaves_time_for_a_third_sticky_key) {
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        set_sticky_keys(desktop, true);
        for (const char* const key : {"Control_L", "Alt_L", "x"})
            desktop.press(key);
        EXPECT_TRUE(host_->hears("key " + std::to_string(KC_X)));
        EXPECT_TRUE(is_over_there(desktop));
        for (const bool clicks : {true, false}) {
            desktop.press("Control_L");
            desktop.press("Alt_L");
            if (clicks)
                desktop.click(point_t{500, 400});
            sleep_ms(clicks ? 3500 : 0); // he has had his time by then
            EXPECT_TRUE(is_over_there(desktop, clicks));
        }
        set_sticky_keys(desktop, false);
    });
}

TEST_F(way_out, is_a_setting) {
    settings.put(layer_id_t::defaults, "kl.image.enable_hostkey", "false");
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        press_both(desktop);
        desktop.press("y");
        EXPECT_TRUE(host_->hears("key " + std::to_string(KC_Y)));
        EXPECT_TRUE(is_over_there(desktop, false)); // the title says nothing
    });
}

// Who doesn't see the window hears what happens in it.
TEST_F(way_out, is_told_to_screen_readers) {
    announcements_t heard;
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        const auto says = [&](const char* text) {
            return eventually([&] {
                bool found = false;
                test_windows().thread.send([&] { found = heard.texts.find(text) != std::string::npos; });
                return found;
            });
        };
        EXPECT_TRUE(says("Ctrl + Alt brings your keyboard back to this window\n"));
        host_->tell(local::end_t(result_t(result_reconnect))); // reads the same without a network
        EXPECT_TRUE(says("Connection Closed"));
        desktop.wait_for("Retry");
        desktop.press("Escape");
        desktop.wait_for("Remote Device");
    });
}

// Before the session it would lead nowhere, and Return would send half of it.
TEST_F(way_out, leaves_a_code_where_it_is_written) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        ASSERT_TRUE(host.hears("call"));
        local::login_question_t question;
        question.kind = local::login_question_t::kind_t::code;
        host.tell(question);
        desktop.wait_for("OK");
        desktop.type("123");
        press_both(desktop);
        desktop.type("456");
        desktop.wait_for("123456");
    });
}

} // namespace
} // namespace app
