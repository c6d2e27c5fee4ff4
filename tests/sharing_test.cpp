#include <gtest/gtest.h>

#include <thread>

#include "desktop/test_bus.h"
#include "test_relay.h"

// Two people at two computers, with nothing but their screens, keyboards and pointers.
namespace app {
namespace {

using sharing = machines_test_t;

constexpr uint32_t anna = test_machine_t::anna;
constexpr char control[] = "Allow to take control";

// The host works on another desktop than that at the screen, as with VNC.
TEST_F(sharing, asks_who_has_a_window_open_whoever_is_at_the_screen) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t login_manager =
        host.machine.run([] { run_login_manager(":0", test_machine_t::ben, "greeter"); });
    std::string bus;
    ASSERT_TRUE(eventually([&] { return (bus = read_file(host.machine.file("/tmp/bus"))) != ""; }));
    const child_process_t window = host.start({"env", "DBUS_SYSTEM_BUS_ADDRESS=" + bus, PROGRAM});
    viewer.open_window();
    viewer.call(host.own_address());
    host.desktop.click("Accept");
    viewer.wait_until_in();
}

TEST_F(sharing, lets_two_people_write_one_text) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    host.open_window();
    host.open_paper();

    // The host sees who calls, and only lets him look.
    const std::string address = host.own_address();
    viewer.own_address(); // both services are there
    std::string before;   // once each has its icon, and nothing is just starting or being saved
    EXPECT_TRUE(eventually([&] {
        const std::string traces[] = {host.traces(), viewer.traces()};
        const std::string last = std::exchange(before, traces[0] + traces[1]);
        return before == last && traces[0].find("--tray") != last.npos &&
               traces[1].find("--tray") != last.npos;
    }));
    viewer.call(address);
    host.desktop.wait_for("(10.0.0.1)");
    host.desktop.click(control);
    host.desktop.click("Accept");
    viewer.wait_until_in();
    host.turn_to("paper");
    viewer.write("lost\n");
    viewer.look_at("Permissions", "Transmit hotkeys");

    // Then he may help.
    host.turn_to_callers();
    host.desktop.click(control);
    EXPECT_TRUE(viewer.leads(host));
    host.turn_to("paper");
    host.write("Dear Ben,\n");
    EXPECT_TRUE(host.has_text("Dear Ben,\n"));
    viewer.write("how are you?\n");
    EXPECT_TRUE(host.has_text("Dear Ben,\nhow are you?\n")) << host.text();

    // While he holds a key, he loses control. It is let go.
    viewer.desktop.hold_key("Shift");
    EXPECT_TRUE(eventually([&] { return !keys_down(host.desktop).empty(); }));
    host.desktop.click(control);
    EXPECT_TRUE(eventually([&] { return keys_down(host.desktop).empty(); }));
    viewer.desktop.release_key("Shift");
    viewer.write("lost\n");
    viewer.look_at("Permissions", "Transmit hotkeys");
    host.desktop.click(control);
    EXPECT_TRUE(viewer.leads(host));
    host.turn_to("paper");

    // Both write at the same time.
    const std::string text = host.text();
    const std::string a(100, 'a'), b(100, 'b');
    std::thread other([&] { viewer.desktop.type(b); });
    host.desktop.type(a);
    other.join();
    EXPECT_TRUE(eventually([&] {
        host.desktop.press("Return");
        std::string line = host.text().substr(text.size());
        std::erase(line, '\n');
        std::ranges::sort(line);
        return line == a + b;
    })) << host.text();

    // The host ends it, and the viewer reads why. Nothing stays.
    host.turn_to_callers();
    host.desktop.click("Disconnect");
    viewer.desktop.wait_for("The session was closed by the remote user.");
    viewer.desktop.click("OK");
    host.desktop.click("Close");
    EXPECT_TRUE(eventually([&] { return host.traces() + viewer.traces() == before; }))
        << before << host.traces() << viewer.traces();
    EXPECT_TRUE(keys_down(host.desktop).empty());

    // From the same windows the next one starts, which the viewer ends.
    viewer.desktop.wait_for("Remote Device");
    viewer.desktop.click("Connect");
    host.desktop.wait_for("(10.0.0.1)");
    viewer.desktop.click("Cancel");
    host.desktop.wait_for("The session was closed by the remote user.");
    host.desktop.click("Close");
    EXPECT_TRUE(eventually([&] { return !host.has("--backend"); }));
}

// The picture that he sees of the host's screen, pixel by pixel: he saves it.
std::string saved_picture(person_t& viewer) {
    viewer.machine.output("rm -f ~/Kelvane*.png", anna);
    viewer.choose("Actions", "Take screenshot");
    const std::string command =
        "convert " + viewer.machine.file("/home/anna") + "/Kelvane*.png -depth 8 rgb:-";
    std::string pixels;
    EXPECT_TRUE(eventually([&] {
        try {
            pixels = viewer.desktop.run({"sh", "-c", command});
        } catch (const std::runtime_error&) { // it isn't there yet, or not all of it
        }
        return !pixels.empty();
    }));
    return pixels;
}

TEST_F(sharing, shows_what_the_viewer_chooses) {
    person_t viewer, host(test_desktop_t::server_t::monitors);
    host.desktop.connect_monitor("DUMMY1", {"800x600"});
    host.desktop.set_monitor("DUMMY1", "--mode 800x600 --right-of DUMMY0");
    viewer.desktop.run({"setxkbmap", "de"});
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    host.open_window();
    host.open_paper();
    viewer.call(host.own_address());
    host.desktop.click("Accept");
    viewer.wait_until_in();

    // Where the same place of the view leads to tells how large the picture is, and which.
    const auto points_at = [&](point_t place) {
        int count = 0;
        point_t away;
        EXPECT_TRUE(eventually([&] {
            viewer.desktop.move({300, 262 + ++count % 2}); // it only counts when it moves
            away = pointer_state(host.desktop).place - place;
            return std::abs(away.x) < 4 && std::abs(away.y) < 4;
        })) << away.x
            << ", " << away.y;
    };
    points_at({262, 177});
    viewer.choose("Display settings", "Original");
    points_at({299, 154});
    viewer.desktop.click("2");
    points_at({1212, 126});
    viewer.choose("Display settings", "Stretch");
    points_at({1229, 138});
    viewer.desktop.click("1");
    points_at({262, 177});

    // Where the keys have another place
    host.turn_to("paper");
    viewer.choose("Keyboard settings", "Map 1:1");
    viewer.write("z");
    viewer.choose("Keyboard settings", "Translate");
    viewer.write("z\n");
    EXPECT_TRUE(host.has_text("yz\n")) << host.text();

    // A picture of it is kept, and the whole screen used for it.
    viewer.choose("Display settings", "Preserve details");
    int left = 0;
    const auto host_pixels = [&] {
        const std::string place = "1024x768+" + std::to_string(left) + "+0";
        return host.desktop.run({"import", "-window", "root", "-crop", place, "-depth", "8", "rgb:-"});
    };
    EXPECT_TRUE(eventually([&] { return saved_picture(viewer) == host_pixels(); }));
    // He goes on seeing that monitor when it becomes the second, and the first again.
    for (const char* const place : {"--left-of DUMMY0", "--right-of DUMMY0"}) {
        host.desktop.set_monitor("DUMMY1", place);
        left = place[2] == 'l' ? 800 : 0;
        EXPECT_TRUE(eventually([&] { return saved_picture(viewer) == host_pixels(); })) << place;
    }
    for (const bool is_full : {true, false}) {
        viewer.choose("Display settings", "Fullscreen mode");
        EXPECT_TRUE(eventually([&] { // a menu that still closes takes what the pointer does
            viewer.desktop.move({500, 400});
            viewer.desktop.move({510, 410});
            return viewer.desktop.shows("Actions") != is_full;
        }));
        viewer.desktop.move({500, 0});
    }

    // They switch sides, and back. The window that opens has the keyboard only where its user has asked for
    // it.
    viewer.choose("Actions", "Switch sides");
    viewer.desktop.click("OK");
    host.wait_until_in();
    host.write("not there\n");
    EXPECT_TRUE(host.has_text("yz\nnot there\n")) << host.text();
    EXPECT_TRUE(host.leads(viewer));
    EXPECT_TRUE(eventually([&] { return !host.has("--backend"); })); // nor its window
    viewer.desktop.click("Switch sides");
    viewer.wait_until_in();
    viewer.write("but here\n");
    EXPECT_TRUE(host.has_text("yz\nnot there\nbut here\n")) << host.text();
    EXPECT_TRUE(viewer.leads(host));
}

// He has only tried the program, and she installs it on his computer while she helps him.
TEST_F(sharing, switches_sides_also_where_the_computer_has_got_a_service) {
    person_t viewer, host;
    meet(viewer, host);
    const child_process_t common = host.machine.start({.arguments = {PROGRAM, "--service"}});
    ASSERT_TRUE(eventually([&] { return host.machine.output("kelvane --get-status") == "offline"; }));
    viewer.choose("Actions", "Switch sides");
    viewer.desktop.click("OK");
    host.wait_until_in();
}

TEST_F(sharing, works_through_a_relay) {
    relayed_pair_t pair;
    auto& [relay, server, viewer, host] = pair;
    viewer.open_window();
    host.open_window();
    host.open_paper();
    const std::string caller = viewer.own_address(); // in groups, as at both ends

    viewer.call(host.own_address());
    host.desktop.wait_for("Connecting to " + caller + " (identity verified)...");
    host.desktop.click("Accept");
    viewer.wait_until_in();
    EXPECT_TRUE(viewer.leads(host));
    host.turn_to("paper");
    viewer.write("from far away\n");
    EXPECT_TRUE(host.has_text("from far away\n"));

    host.turn_to_callers();
    host.desktop.wait_for("No direct connection.\nUsing the server network.");
    host.desktop.click("Disconnect");
    viewer.desktop.wait_for("The session was closed by the remote user.");
    std::string id = caller;
    std::erase(id, ' ');
    const std::string trace = host.trace(); // tells who came, how he got in, and why he left
    size_t place = 0;
    for (const char* const line : {"calls through the relay",
                                   "calls himself",
                                   "comes in by the user here",
                                   "ends: tramix_user_close, by the user here"}) {
        place = trace.find("session with " + id + " - " + line, place);
        EXPECT_NE(place, trace.npos) << line;
    }
    viewer.desktop.click("OK");
    viewer.desktop.wait_for("Remote Device");
    viewer.desktop.click("Connect");
    host.desktop.click("Accept"); // on the same page
    EXPECT_FALSE(host.desktop.shows("Close"));
    viewer.wait_until_in();
}

// Where the host's settings lie. With them the program notes what he allows whom.
TEST_F(sharing, waits_for_no_disk) {
    relayed_pair_t pair;
    person_t& viewer = pair.viewer;
    person_t& host = pair.host;
    viewer.open_window();
    host.open_window();
    const std::string address = host.own_address();
    viewer.own_address();
    const std::string lock = "/home/anna/.kelvane/user.conf.lock";
    const child_process_t disk =
        host.machine.start({.arguments = {"flock", "-F", lock, "sleep", "1000"}, .user_id = anna});
    ASSERT_TRUE(eventually(
        [&] { return host.machine.output("flock -n " + lock + " true || echo hangs", anna) == "hangs\n"; }));

    viewer.call(address);
    host.desktop.click("Accept");
    viewer.wait_until_in();
    const auto backend = [&] { return host.machine.output("pgrep -o -f -- '[-]-backend'"); };
    const std::string before = backend();
    host.turn_to_callers();
    host.desktop.click("Disconnect");
    viewer.desktop.wait_for("The session was closed by the remote user.");
    viewer.desktop.click("OK");
    viewer.desktop.wait_for("Remote Device");
    viewer.desktop.click("Connect");
    host.desktop.click("Accept");
    viewer.wait_until_in();
    EXPECT_EQ(backend(), before); // one that hangs is killed, and another one asks
}

} // namespace
} // namespace app
