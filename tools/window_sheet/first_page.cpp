/*
 * Takes pictures of the first page while the service, the relay and the network change behind it.
 * The test sets these states itself and the page has to follow, so each scene starts from what the
 * one before has left.
 */
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

TEST_F(viewer_windows, first_page) {
    use_windows([&](test_desktop_t& desktop) {
        using enum vorlix::relay_state_t;
        desktop.wait_for("Remote Device");
        take_picture("service starts");
        set_relay(connecting);
        desktop.wait_for("Your device can be reached at this address in your local network.");
        take_picture("without a relay");

        settings.put(layer_id_t::system, "kl.vorlix.boot_addrs", "relay.example:443");
        settings.put(layer_id_t::system, "kl.vorlix.id", "123456789");
        set_relay(connecting);
        desktop.wait_for("123 456 789");
        take_picture("relay connecting");
        set_relay(connected);
        desktop.wait_for("Your device can be reached at this address.");
        take_picture("relay connected");
        desktop.click("123 456 789", 3);
        desktop.wait_for("Copy invitation text");
        take_picture("menu of the own address");
        desktop.press("Escape");
        set_relay(failed, result_timeout);
        take_picture("relay out of reach");
        set_relay(failed, vorlix_invalid_ver);
        take_picture("relay refuses this version");
        set_network(nullptr, false);
        take_picture("no service");

        // What has changed meanwhile
        set_relay(connecting);
        call_and_hear(tramix_rejected);
        desktop.wait_for("Session Rejected");
        set_relay(failed, result_timeout);
        desktop.click("OK");
        desktop.wait_for("Remote Device");
        take_picture("after a session");
    });
}

} // namespace
} // namespace app
