/*
 * Drives the tunnel dialog and the VPN panel through a test desktop that clicks and types, while a
 * test host plays the other computer. What comes of it is read from the settings, from the words
 * on the screen and from what the host has heard. The windows work on a thread of their own, so
 * the tests wait for results instead of reading them at once.
 */
#include <atomic>

#include "ui/main/test_main_window.h"
#include "ui/toolkit/clipboard.h"

namespace app {
namespace {

class tunnel_windows : public main_window_test_t {
protected:
    // The heading it waits for stands above the first group of rules, so the rows exist when this
    // returns.
    static void open_dialog(test_desktop_t& desktop) {
        desktop.click("Actions");
        desktop.click("Setup TCP tunneling");
        desktop.wait_for("Tunnels for 10.0.0.2");
    }
    // Gives the permission for tunnels along with the one for input.
    test_other_host_t& call_and_open_dialog(test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::tcp_tunnel});
        wait_for_picture();
        open_dialog(desktop);
        return host;
    }
};

// The key is the address that was typed: the host has neither ID nor alias.
constexpr const char* forward_key = "kl.session.tcp_tunneling.fwd.local.10.0.0.2";

// Follows a rule from the keyboard to the settings, then a script, a conflict and the news of
// taken ports.
TEST_F(tunnel_windows, keep_rules_for_the_other_computer) {
    use_windows([&](test_desktop_t& desktop) {
        const auto stored = [&] {
            const auto value = settings.read(forward_key);
            return value ? std::string(value->text.view()) : "none";
        };
        call_and_open_dialog(desktop);
        // From the host, one step back is the local port. The pasted text arrives there as 80 and
        // the typed 80 makes it 8080. Two steps on is the remote port, where 080 leaves 80.
        desktop.click("localhost");
        desktop.press("shift+Tab");
        test_windows().thread.send([] { copy_text("８０"); }); // as a Japanese keyboard writes it
        desktop.press("ctrl+v");
        desktop.type("x80\t\t080"); // neither "x" nor a port that begins with 0
        desktop.wait_for("8080");
        // A second row without ports doesn't keep the button from saving, and nothing of it shows
        // up in what is stored.
        desktop.click("Add tunnel");
        desktop.press("shift+Tab");
        desktop.click("Save");
        EXPECT_TRUE(eventually([&] { return stored() == "8080@localhost:80,"; })) << stored();

        open_dialog(desktop);
        // Ticking the box moves the focus into the text, so the command is typed without another
        // click.
        desktop.click("Run a custom script");
        desktop.wait_for("Run in terminal");
        desktop.type("psql -p 8080");
        desktop.click("Save");
        const tunnel_peer_t peer(0, "10.0.0.2");
        EXPECT_TRUE(eventually([&] { return tunnel_script_t::load(settings, peer).text == "psql -p 8080"; }));
        EXPECT_TRUE(tunnel_script_t::load(settings, peer).is_enabled);

        // Another window has added one that contradicts it: the next session asks.
        settings.write(layer_id_t::user, forward_key, "8080@localhost:80,8080@db:5432,");
        // Both rules begin at port 8080 but lead to different places, localhost:80 and db:5432.
        // The dialog comes up without a click in the menu.
        test_other_host_t& next = call();
        next.let_in(peer::own_version_record(), {permission_id_t::tcp_tunnel});
        desktop.wait_for("Resolve conflicts");
        desktop.wait_for("Source ports cannot be the same for different tunnels");
        // Pictures are only taken if the environment names a folder for them.
        if (const char* const pictures = getenv("PICTURES"))
            desktop.save_screenshot(std::string(pictures) + "/conflict.png");
        // In this mode the second button has this caption. It closes without saving.
        desktop.click("Discard and proceed");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Resolve conflicts"); }));

        // One port is taken at each end, so that the message has to name both sides.
        local::tunnel_ports_t ports;
        ports.taken.push(8080);
        ports.taken_there.push(5432);
        next.tell(ports);
        desktop.wait_for("Port Not Available");
        desktop.wait_for("These ports of your tunnels are not available: Local port 8080, Remote port 5432. "
                         "Another program uses them, or they may not be opened there. The other tunnels "
                         "work.");
        desktop.click("OK");
    });
}

// Uses the dialog without clicking into a field, which tests where the focus goes after each step.
TEST_F(tunnel_windows, are_filled_in_by_keys) {
    use_windows([&](test_desktop_t& desktop) {
        call_and_open_dialog(desktop);
        desktop.click("Add tunnel");
        desktop.type("443"); // into the new one
        desktop.wait_for("443");
        // Adding another makes all rows anew and moves the focus to the last. Escape has to work
        // from there too, and throws away the unsaved 443.
        desktop.click("Add tunnel");
        desktop.press("Escape");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("443"); }));

        open_dialog(desktop);
        // Nothing was saved, so there is one fresh row again, and its port has the focus as soon
        // as the dialog opens.
        desktop.type("8080");
        desktop.press("Return"); // too early
        desktop.type("\t\t80");
        desktop.press("Return");
        // The first Return must have left the dialog open, or the keys after it would have gone
        // elsewhere and no rule would be stored.
        EXPECT_TRUE(eventually([&] { return settings.read(forward_key).has_value(); }));
        EXPECT_EQ(settings.read(forward_key)->text, "8080@localhost:80,");
    });
}

// What he has typed so far isn't lost because a cable was loose for a moment.
TEST_F(tunnel_windows, stay_open_while_the_line_is_silent) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call_and_open_dialog(desktop);
        host.tell(local::line_t(true));
        host.tell(local::line_t(false));
        host.tell(peer::notice_kind_t::switch_back);
        EXPECT_TRUE(host.hears("notice 1 /")); // so the session knows of the line, too
        // That a dialog stays can't be waited for. The notice shows that the session has handled
        // what was told before it, and this empty task that the window's thread has had its turn.
        // Only then does a look at the screen prove anything.
        test_windows().thread.send([] {});
        EXPECT_TRUE(desktop.shows("Tunnels for 10.0.0.2"));
    });
}

// News that he only has to read come after what he is writing.
TEST_F(tunnel_windows, stay_open_when_a_notice_comes) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call_and_open_dialog(desktop);
        local::tunnel_ports_t ports;
        ports.taken.push(8080);
        host.tell(ports);
        host.tell(peer::notice_kind_t::switch_back);
        EXPECT_TRUE(host.hears("notice 1 /")); // so the session knows of the port, too
        test_windows().thread.send([] {});
        EXPECT_TRUE(desktop.shows("Tunnels for 10.0.0.2"));
        // The news was held back, not dropped: it appears once the dialog has gone.
        desktop.click("Cancel");
        desktop.wait_for("Port Not Available");
    });
}

// Beside the address field stands a button for it.
TEST_F(tunnel_windows, start_and_stop_a_vpn) {
    // Takes a session made for a VPN through its states: starting unasked, connecting, connected,
    // failed and forbidden.
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call(200);
        host.let_in(peer::own_version_record(), {permission_id_t::vpn}, 1, 200);
        desktop.wait_for("Status: Not connected");
        desktop.wait_for("Start IP:");
        EXPECT_TRUE(host.hears("vpn 0")) << "it begins by itself";
        // Without an error the code is 0, for which the panel has no text.
        const auto tell = [&](local::vpn_news_t::state_t state, uint8_t error = 0) {
            local::vpn_news_t news;
            news.state = state;
            news.error = error;
            host.tell(news);
        };
        tell(local::vpn_news_t::connecting);
        desktop.wait_for("Status: Establishing connection");
        local::vpn_news_t news;
        news.kind = local::vpn_news_t::addresses;
        news.here = ipv4_t(172, 18, 0, 2).value();
        news.there = ipv4_t(172, 18, 0, 1).value();
        host.tell(news);
        tell(local::vpn_news_t::connected);
        // The same message is sent again with another kind. 2621440 bytes are divided by 1024
        // twice, to 2560 and then 2.5, hence "2.50 MiB".
        news.kind = local::vpn_news_t::traffic;
        news.sent = 1100;
        news.received = 2621440;
        host.tell(news);
        desktop.wait_for("Local IP: 172.18.0.2");
        desktop.wait_for("Received: 2.50 MiB");
        if (const char* const pictures = getenv("PICTURES"))
            desktop.save_screenshot(std::string(pictures) + "/vpn.png");
        // The word for the error is put into the text of the failed state.
        tell(local::vpn_news_t::failed, local::vpn_news_t::address_refused);
        desktop.wait_for("Status: Error: IP was rejected");
        if (const char* const pictures = getenv("PICTURES"))
            desktop.save_screenshot(std::string(pictures) + "/vpn_off.png");
        // The panel stays, but shows the reason instead of its buttons.
        host.set_permission(permission_id_t::vpn, false);
        desktop.wait_for("The remote side does not allow the creation of VPN tunnels.");
    });
}

// He has turned to it while the line was silent, and the screen had the keys before.
TEST_F(tunnel_windows, give_the_keys_to_the_vpn_that_is_seen) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::vpn});
        wait_for_picture();
        // The click gives the keyboard to the remote screen, and the host hears it. The panel has
        // to take the keys back later.
        desktop.click(point_t{500, 400});
        EXPECT_TRUE(host.hears("-button"));
        host.tell(local::line_t(true));
        desktop.wait_for("Cancel");
        desktop.click("Actions");
        desktop.click("VPN");
        // Waits until the menu has closed, so that the line returns with only the panel in front.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Take screenshot"); }));
        host.tell(local::line_t(false));
        desktop.wait_for("Status: Not connected");
        // The key does nothing for the VPN unless Start has the focus, so hearing "vpn 0" proves
        // where the keys went.
        desktop.press("space"); // on "Start"
        EXPECT_TRUE(host.hears("vpn 0")) << host.heard();
    });
}

// Nobody has called for one, so none begins by itself.
TEST_F(tunnel_windows, open_a_vpn_beside_the_screen) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::vpn});
        wait_for_picture();
        desktop.click("Actions");
        desktop.click("VPN");
        desktop.wait_for("Status: Not connected");
        // The panel already shows its state here, so a start by itself would have had its chance.
        // The click below then sends the message that was missing.
        EXPECT_EQ(host.heard().find("vpn"), std::string::npos);
        desktop.click("Start");
        EXPECT_TRUE(host.hears("vpn 0"));
        host.set_permission(permission_id_t::vpn, false);
        desktop.wait_for("The remote side does not allow the creation of VPN tunnels.");
    });
}

// The view goes to another monitor, as the user over there does, and the panel in its place stays.
TEST_F(tunnel_windows, keep_a_vpn_in_front_while_the_view_follows) {
    // With the three pauses at 0 the view follows at once, and the test needn't sit them out.
    settings.write(layer_id_t::user, "kl.image.follow_remote_focus", "1");
    for (const char* const pause : {"", ".after_mouse", ".after_focus"})
        settings.write(layer_id_t::user, string_format("kl.session.timeout.monitor_switch%s", pause), "0");
    // Written by the host's handler and read by the test, so it is atomic. It begins at -1, which
    // is no monitor's index, and is declared out here to outlive the windows.
    std::atomic<int> chosen = -1;
    prepare_host = [&chosen](test_other_host_t& host) {
        host.add_handlers({record_handler<peer::monitor_choice_t>(
            [&chosen](const auto& choice) { chosen = choice->index; })});
    };
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::vpn}, 2);
        wait_for_picture();
        desktop.click("Actions");
        desktop.click("VPN");
        desktop.wait_for("Status: Not connected");
        // The host has two monitors, 0 and 1, and says that its user is now at the second. The
        // viewer must answer by choosing it.
        peer::monitor_t active;
        active.index = 1;
        host.say(active);
        EXPECT_TRUE(eventually([&] { return chosen == 1; }));
        test_windows().thread.send([] {}); // the page has done what it does then
        EXPECT_TRUE(desktop.shows("Status: Not connected"));
    });
}

} // namespace
} // namespace app
