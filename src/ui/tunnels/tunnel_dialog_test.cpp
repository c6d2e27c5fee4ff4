#include "ui/main/test_main_window.h"

namespace app {
namespace {

using tunnel_windows = main_window_test_t;

// The key is the address that was typed: the host has neither ID nor alias.
constexpr const char* forward_key = "kl.session.tcp_tunneling.fwd.local.10.0.0.2";

TEST_F(tunnel_windows, keep_rules_for_the_other_computer) {
    use_windows([&](test_desktop_t& desktop) {
        const auto stored = [&] {
            const auto value = settings.read(forward_key);
            return value ? std::string(value->text.view()) : "none";
        };
        const auto open = [&] {
            desktop.click("Actions");
            desktop.click("Setup TCP tunneling");
            desktop.wait_for("Tunnels for 10.0.0.2");
        };
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::tcp_tunnel});
        wait_for_picture();
        open();
        desktop.click("localhost");
        desktop.press("shift+Tab");
        desktop.type("8x080\t\t080"); // neither "x" nor a port that begins with 0
        desktop.wait_for("8080");
        desktop.click("Add tunnel");
        desktop.press("shift+Tab");
        desktop.click("Save");
        EXPECT_TRUE(eventually([&] { return stored() == "8080@localhost:80,"; })) << stored();

        open();
        desktop.click("Run a custom script");
        desktop.wait_for("Run in terminal");
        desktop.type("psql -p 8080");
        desktop.click("Save");
        const tunnel_peer_t peer(0, "10.0.0.2");
        EXPECT_TRUE(eventually([&] { return tunnel_script_t::load(settings, peer).is_enabled; }));
        EXPECT_EQ(tunnel_script_t::load(settings, peer).text, "psql -p 8080");

        // Another window has added one that contradicts it: the next session asks.
        settings.write(layer_id_t::user, forward_key, "8080@localhost:80,8080@db:5432,");
        test_other_host_t& next = call();
        next.let_in(peer::own_version_record(), {permission_id_t::tcp_tunnel});
        desktop.wait_for("Resolve conflicts");
        desktop.wait_for("Source ports cannot be the same for different tunnels");
        if (const char* const pictures = getenv("PICTURES"))
            desktop.save_screenshot(std::string(pictures) + "/conflict.png");
        desktop.click("Discard and proceed");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Resolve conflicts"); }));

        local::tunnel_ports_t ports;
        ports.taken.push(8080);
        next.tell(ports);
        desktop.wait_for("Port Not Available");
        desktop.click("OK");
    });
}

// Beside the address field stands a button for it.
TEST_F(tunnel_windows, start_and_stop_a_vpn) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call(200);
        host.let_in(peer::own_version_record(), {permission_id_t::vpn}, 1, 200);
        desktop.wait_for("Status: Not connected");
        desktop.wait_for("Start IP:");
        EXPECT_TRUE(host.hears("vpn 0")) << "it begins by itself";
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
        news.kind = local::vpn_news_t::traffic;
        news.sent = 1100;
        news.received = 2621440;
        host.tell(news);
        desktop.wait_for("Local IP: 172.18.0.2");
        desktop.wait_for("Received: 2.50 MiB");
        if (const char* const pictures = getenv("PICTURES"))
            desktop.save_screenshot(std::string(pictures) + "/vpn.png");
        tell(local::vpn_news_t::failed, local::vpn_news_t::address_refused);
        desktop.wait_for("Status: Error: IP was rejected");
        if (const char* const pictures = getenv("PICTURES"))
            desktop.save_screenshot(std::string(pictures) + "/vpn_off.png");
        host.set_permission(permission_id_t::vpn, false);
        desktop.wait_for("The remote side does not allow the creation of VPN tunnels.");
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
        EXPECT_EQ(host.heard().find("vpn"), std::string::npos);
        desktop.click("Start");
        EXPECT_TRUE(host.hears("vpn 0"));
        host.set_permission(permission_id_t::vpn, false);
        desktop.wait_for("The remote side does not allow the creation of VPN tunnels.");
    });
}

} // namespace
} // namespace app
