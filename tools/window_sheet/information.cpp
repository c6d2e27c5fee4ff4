/*
 * Takes pictures of the panel with details about the other computer in three states: asked for,
 * answered and forbidden. The test plays the remote side, so the panel stays without an answer
 * until the test says a record.
 */
#include "services/system_information.h"
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

TEST_F(viewer_windows, information) {
    // The feature has to be there before the call, as the session is made with those in the list.
    features.push_back(feature<system_information_t>());
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::audio});
        wait_for_picture();
        desktop.click("Privacy mode on remote screen deactivated");
        desktop.wait_for("Input is allowed");
        take_picture("information asked for");

        peer::system_information_t known;
        known.networks.push({"eth0",
                             "52:54:00:12:34:56",
                             "192.168.1.20, fe80::5054",
                             "255.255.255.0, ffff::",
                             "192.168.1.1",
                             "",
                             "192.168.1.1"});
        known.processors.push({"Intel(R) Core(TM) i7-8650U CPU @ 1.90GHz", 8});
        known.disks.push({"Samsung SSD 970 EVO 500GB", 500107862016});
        known.monitors.push({"crtc_0", 1920, 1080});
        // Made-up values in the form a real computer would give. Disk and memory are beyond 32
        // bits, and the 64 comes back as "(64-bit)" behind the name of the system.
        known.mainboard = "Dell Inc. 0XDM4V";
        known.computer = "office";
        known.user = "anna";
        known.system = "Debian GNU/Linux 12 (bookworm)";
        known.version = "6.2.1";
        known.bits = 64;
        known.memory = 16'000'000'000;
        host.say(known);
        desktop.wait_for("Debian GNU/Linux 12 (bookworm) (64-bit)");
        take_picture("information");

        desktop.press("Escape");
        // The panel has to be gone before it is opened again. Otherwise the next wait could be met
        // by the old one, and nothing would show that it asks anew.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Input is allowed"); }));
        desktop.click("Privacy mode on remote screen deactivated");
        desktop.wait_for("Input is allowed"); // it asks anew
        // Only the flag is set. The fields stay empty and the panel shows "n/a".
        peer::system_information_t nothing;
        nothing.flags = peer::system_information_t::is_forbidden;
        host.say(nothing);
        desktop.wait_for("n/a");
        take_picture("information forbidden");
    });
}

} // namespace
} // namespace app
