/*
 * Pictures the notices about port tunnels, first rules that clash and then a port that is taken,
 * and the window of a VPN session. The tunnels are put into the settings before the call, so that
 * the session finds them there.
 */
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

TEST_F(viewer_windows, tunnels) {
    // The first two rules both want the local port 8080, which makes the conflict; the third has
    // 8081 for itself.
    settings.put(layer_id_t::system,
                 "kl.session.tcp_tunneling.fwd.local.10.0.0.2",
                 "8080@localhost:80,8080@database.example:5432,8081@localhost:,");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::tcp_tunnel});
        desktop.wait_for("Resolve conflicts");
        take_picture("tunnels in conflict");
        desktop.click("Discard and proceed");
        local::tunnel_ports_t ports;
        // The window is merely told that the port is taken, so no program has to hold it.
        ports.taken.push(8080);
        host.tell(ports);
        desktop.wait_for("Port Not Available");
        take_picture("port of a tunnel taken");
    });
}

TEST_F(viewer_windows, vpn) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call(200);
        host.let_in(peer::own_version_record(), {permission_id_t::vpn}, 1, 200);
        desktop.wait_for("Start IP:");
        take_picture("VPN");
    });
}

} // namespace
} // namespace app
