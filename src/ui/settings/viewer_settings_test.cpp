/*
 * Drives the settings pages in the main window with mouse and keys, then starts a session or a
 * file list again to see what has changed. Most tests first show the behaviour without the change,
 * so that the second run proves the setting and not the starting state. use() is the common step:
 * it turns to a page on the window's own thread and clicks a control by its visible text.
 */
#include "roster/session_comments.h"
#include "ui/files/test_file_page.h"
#include "ui/settings/names.h"

// What a viewer changes on these pages counts for his next session.
namespace app {
namespace {

using namespace settings_number;

class viewer_settings : public file_page_test_t {
protected:
    void use(test_desktop_t& desktop, uint32_t page, const char* control) {
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::settings, page); });
        desktop.click(control);
    }
};

TEST_F(viewer_settings, are_changed_by_keys_alone) {
    use_windows([&](test_desktop_t& desktop) {
        desktop.turn_to("Kelvane");
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::settings, recording); });
        desktop.press("Return"); // into the page, past the titles of the others
        desktop.press("space");
        // It is enough that the setting now has a value: the key press has reached the box and
        // been stored.
        EXPECT_TRUE(
            eventually([&] { return settings.read("kl.recording.auto_start.incoming").has_value(); }));
    });
}

TEST_F(viewer_settings, say_how_a_vpn_begins) {
    use_windows([&](test_desktop_t& desktop) {
        const auto begin_vpn = [&] {
            call(200).let_in(peer::own_version_record(), {permission_id_t::vpn}, 1, 200);
        };
        // The field is found by the address it holds at first, so this works only while that is
        // still unchanged.
        use(desktop, vpn, "172.18.0.0");
        desktop.press("ctrl+a");
        desktop.type("10.77.0.0");
        desktop.press("Return");
        use(desktop, vpn, "255.255.255.252");
        desktop.press("ctrl+a");
        desktop.type("255.255.255.0");
        desktop.press("Return");
        begin_vpn();
        desktop.wait_for("Subnet:");
        desktop.wait_for("10.77.0.0");
        desktop.wait_for("255.255.255.0");
        // The first VPN stopped to show the subnet and mask typed above; with this box ticked, the
        // next one gets as far as its local address.
        use(desktop, vpn, "Automatically start and configure VPN connection");
        begin_vpn();
        desktop.wait_for("Local IP:");
    });
}

TEST_F(viewer_settings, say_whether_the_folder_above_is_in_a_list) {
    write("here/letter.txt", "Dear Ben");
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        desktop.wait_for("..");
        use(desktop, file_transfer, "Show parent folder in file list");
        begin(desktop);
        // The file's row is looked up first, so that the missing ".." isn't just a list that has
        // yet to arrive.
        row(desktop, "letter.txt");
        EXPECT_FALSE(desktop.shows(".."));
    });
}

TEST_F(viewer_settings, say_whether_he_is_asked_for_a_comment) {
    // The host tells a session number below, before it ends the session; the feature for it has to
    // be there before the first call.
    features.push_back(feature<session_number_t>());
    use_windows([&](test_desktop_t& desktop) {
        const char* const question =
            "Leave a comment on this session. You can read it later at https://my.kelvane.com";
        const auto end_session = [&] {
            test_other_host_t& host = call();
            host.let_in(peer::own_version_record(), {permission_id_t::input});
            local::session_number_t number;
            number.number = 7;
            host.tell(number);
            wait_for_picture();
            host.tell(local::end_t(tramix_user_close));
            desktop.wait_for("Session Closed");
        };
        end_session();
        desktop.wait_for(question);
        desktop.wait_for("Retry");
        desktop.click("OK");
        // The question is left open this time, so that the setting changes while it is on the
        // screen.
        end_session();
        desktop.wait_for(question);
        use(desktop, interface, "On session close ask for comment"); // while it asks: the next call ends that
        end_session();
        // end_session() has waited for the closing notice, so the question is looked for when it
        // would be due.
        EXPECT_FALSE(desktop.shows(question));
    });
}

TEST_F(viewer_settings, say_whether_his_choices_are_remembered) {
    use_windows([&](test_desktop_t& desktop) {
        const auto begin = [&] {
            call().let_in(peer::own_version_record(), {permission_id_t::input});
            wait_for_picture();
            desktop.click("Display settings");
        };
        begin();
        desktop.click("Original");
        // A second session with the tick at "Original" shows that the choice was carried over,
        // which is the state the setting then changes.
        begin();
        desktop.wait_for("✓ Original");
        desktop.press("Escape");
        use(desktop, display, "View Mode");
        // Clicks again until the list is open, which the option's text shows.
        EXPECT_TRUE(eventually([&] { // it is below the window's edge
            desktop.click("View Mode", 5);
            return desktop.shows("Use default settings");
        }));
        desktop.click("Use default settings");
        begin();
        desktop.wait_for("✓ Shrink");
        // The same choice as in the first session, but now the next one begins with "Shrink"
        // again: it held for this session alone.
        desktop.click("Original");
        begin();
        desktop.wait_for("✓ Shrink");
    });
}

} // namespace
} // namespace app
