#include "ui/main/test_main_window.h"
#include "ui/test_spoken.h"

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
        desktop.press("shift+Tab"); // to the last tool
        desktop.press("Escape");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("OK"); }));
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
        host_->tell(local::end_t(result_t(result_closed)));
        EXPECT_TRUE(says("Connection Closed"));
        desktop.wait_for("Retry");
        desktop.press("Escape");
        desktop.wait_for("Remote Device");
    });
}

} // namespace
} // namespace app
