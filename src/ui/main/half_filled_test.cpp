#include "ui/main/test_main_window.h"

namespace app {
namespace {

using half_filled = main_window_test_t;

// Somebody who goes elsewhere before he has done with a form.
TEST_F(half_filled, is_never_lost_unasked) {
    const auto show_book = [&] {
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::address_book); });
    };
    use_windows([&](test_desktop_t& desktop) {
        show_book();
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.type("half");
        desktop.click("New Session"); // the first page's tab
        EXPECT_TRUE(eventually([&] { return !desktop.shows("half"); }));
        desktop.click("Address Book");
        desktop.wait_for("half");
        desktop.type("-written"); // he goes on where he was
        for (const char* const way_out : {"ctrl+w", "alt+F4"}) {
            SCOPED_TRACE(way_out);
            desktop.wait_for("half-written");
            desktop.press(way_out);
            desktop.wait_for("Unsaved Changes");
            EXPECT_FALSE(desktop.shows("half-written"));
            desktop.click("Cancel");
        }
        desktop.wait_for("half-written");
        EXPECT_FALSE(has_ended);
        desktop.press("alt+F4");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return has_ended.load(); }));
    });
}

// The host restarts its display, and its user wants to leave just then, but not without what he has written.
TEST_F(half_filled, stays_whatever_a_session_does) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::tcp_tunnel});
        wait_for_picture();
        desktop.click("Actions");
        desktop.click("Setup TCP tunneling");
        desktop.wait_for("Tunnels for 10.0.0.2");
        desktop.type("8080");
        host.tell(peer::notice_kind_t::switch_sides); // shows the screen again
        host.tell(peer::notice_kind_t::display_restarts);
        desktop.wait_for("Cancel");
        const auto shown = [&] {
            std::string all;
            for (const auto& each : desktop.shown())
                all += each.text + "|";
            return all;
        };
        const std::string waits = shown();
        for (const bool by_button : {false, true}) {
            by_button ? desktop.click("Cancel") : desktop.press("alt+F4");
            desktop.wait_for("Unsaved Changes");
            desktop.press("Return"); // the harmless button
            EXPECT_TRUE(eventually([&] { return shown() == waits; })) << waits << "\n" << shown();
        }
        host.tell(peer::notice_kind_t::can_capture); // the picture is back
        desktop.wait_for("8080");
        EXPECT_FALSE(has_ended);

        host.tell(local::end_t(tramix_user_close));
        desktop.wait_for("OK");
        EXPECT_FALSE(desktop.shows("8080"));
        desktop.click("OK");
        desktop.wait_for("8080");
        desktop.type("\t\t80");
        desktop.click("Save");
        desktop.wait_for("Remote Device");
        EXPECT_TRUE(settings.read("kl.session.tcp_tunneling.fwd.local.10.0.0.2").has_value());
    });
}

// A form of the first page, over which a session has come.
TEST_F(half_filled, is_asked_about_behind_a_session) {
    use_windows([&](test_desktop_t& desktop) {
        call().let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        desktop.click("Add to Favorites");
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        desktop.click(point_t{tab.left - 34, tab.center().y});
        const rect_t title = desktop.wait_for("Favorites").place;
        desktop.click(point_t{title.left + 50, title.bottom + 80}, 3);
        desktop.click("Setup TCP-Tunneling");
        desktop.wait_for("Tunnels for 10.0.0.2");
        desktop.type("8080");
        desktop.wait_for("8080");
        call().let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture(); // and the other computer gets all keys
        test_windows().thread.send([&] { window().close_window(); });
        desktop.wait_for("Unsaved Changes");
        desktop.click("Cancel");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Unsaved Changes"); }));
        EXPECT_FALSE(has_ended);
        desktop.click(point_t{tab.left - 34, tab.center().y});
        desktop.wait_for("8080");
    });
}

TEST_F(half_filled, is_asked_about_as_an_alias) {
    use_windows([&](test_desktop_t& desktop) {
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::alias); });
        desktop.wait_for("Close");
        desktop.press("ctrl+a");
        desktop.type("anna");
        desktop.wait_for("anna");
        desktop.click("Close");
        desktop.wait_for("Unsaved Changes");
        desktop.press("Return");
        desktop.wait_for("anna");
        desktop.press("ctrl+w");
        desktop.wait_for("Unsaved Changes");
        desktop.click("OK");
        desktop.wait_for("Remote Device");
    });
}

// The question stands where its page is.
TEST_F(half_filled, is_asked_about_where_it_shows) {
    use_windows([&](test_desktop_t& desktop) {
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::address_book); });
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.type("half");
        desktop.wait_for("half");
        const rect_t tab = desktop.wait_for("Address Book").place;
        desktop.click("New Session");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("half"); }));
        desktop.click(point_t{tab.left - 34, tab.center().y});
        desktop.wait_for("Unsaved Changes");
        desktop.click("Cancel");
        desktop.wait_for("half");
    });
}

} // namespace
} // namespace app
