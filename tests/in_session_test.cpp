#include <gtest/gtest.h>

#include "test_people.h"

// What two people do in the middle of a session, while other things happen.
namespace app {
namespace {

using in_session = machines_test_t;

constexpr extent_t laptop = {1366, 768};

std::string text_of(point_t place) {
    return std::to_string(place.x) + "," + std::to_string(place.y) + " ";
}

// A program over the whole screen, which notes each click. No window manager gives it the keyboard.
child_process_t start_listener(const person_t& host) {
    child_process_t listener =
        host.machine.start({.arguments = {"stdbuf", "-oL", "xev", "-name", "listener", "-event", "button"},
                            .environment = host.environment(),
                            .user_id = test_machine_t::anna,
                            .output = host.machine.file("/tmp/heard")});
    host.desktop.wait_for_window("listener");
    const auto tell = [&](std::vector<std::string> command) {
        command.insert(command.begin(), {"--name", "^listener$"});
        host.desktop.search(std::move(command));
    };
    tell({"windowunmap", "--sync", "set_window", "--overrideredirect", "1"});
    tell({"windowmap", "--sync", "windowsize", "1366", "768", "windowmove", "0", "0", "windowraise"});
    return listener;
}
std::string heard(const person_t& host) { // "press 10,20 release 30,40 "
    return host.machine.output(
        "sed -nE 's/^Button(Press|Release) .*/\\L\\1/p; s/.*root:\\(([0-9,]+)\\).*/\\1/p' "
        "/tmp/heard | tr '\\n' ' '");
}

TEST_F(in_session, clicks_the_right_pixel_of_a_full_screen_whatever_is_said) {
    person_t viewer({}, laptop), host({}, laptop);
    meet(viewer, host);
    host.turn_to_callers();
    host.desktop.click("Chat");
    host.write("Look!\n");
    viewer.choose("Display settings", "Fullscreen mode");
    const child_process_t listener = start_listener(host);
    EXPECT_TRUE(eventually([&] { // until its header has gone
        viewer.desktop.move({600, 400});
        viewer.desktop.move({601, 401});
        return !viewer.desktop.shows("Actions");
    }));

    std::atomic<int> messages = 0;
    std::thread writer([&] {
        for (; messages < 20; ++messages) {
            host.write("And there, " + std::to_string(messages) + "\n");
            sleep_ms(200);
        }
    });
    std::minstd_rand random(1);
    const auto somewhere = [&] { // below the header
        const auto x = static_cast<int32_t>(random() % 1366), y = static_cast<int32_t>(random() % 668);
        return point_t{x, 100 + y};
    };
    std::string done;
    for (int i = 0; i < 210 || messages < 20; ++i) {
        const point_t from = somewhere(), to = i % 21 == 20 ? somewhere() : from;
        viewer.desktop.move(from);
        viewer.desktop.hold();
        for (int step = 1; step <= 10 && to != from; ++step)
            viewer.desktop.move({from.x + (to.x - from.x) * step / 10, from.y + (to.y - from.y) * step / 10});
        viewer.desktop.release();
        done += "press " + text_of(from) + "release " + text_of(to);
    }
    writer.join();
    EXPECT_TRUE(eventually([&] { return heard(host).size() >= done.size(); }));
    EXPECT_EQ(heard(host), done);

    viewer.desktop.move({683, 0}); // brings the header
    viewer.desktop.click("Chat");
    EXPECT_TRUE(eventually([&] {
        return std::ranges::any_of(viewer.desktop.shown(), [](const test_desktop_t::shown_t& shown) {
            return shown.text.ends_with("And there, 19\n");
        });
    }));
}

// A database that answers each line, on a computer's own port.
child_process_t start_database(const person_t& person, int port, const std::string& name) {
    const std::string script =
        "$l = IO::Socket::INET->new(LocalAddr => '127.0.0.1', ReuseAddr => 1, Listen => 5, "
        "LocalPort => " +
        std::to_string(port) + ") or die; while ($c = $l->accept) { print $c '" + name +
        " has ' . <$c>; close $c }";
    return person.machine.start(
        {.arguments = {"perl", "-MIO::Socket::INET", "-e", script}, .user_id = test_machine_t::anna});
}
[[nodiscard]] bool finds(const person_t& person, int port, const std::string& name) {
    return eventually([&] {
        return person.machine.output("timeout 5 bash -c 'exec 3<>/dev/tcp/127.0.0.1/" + std::to_string(port) +
                                     " && echo rows >&3 && cat <&3' 2>&1") == name + " has rows\n";
    });
}

TEST_F(in_session, reaches_databases_as_soon_as_the_ports_of_their_tunnels_are_free) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    host.machine.output("echo kl.security.permission_profiles._default.permissions.tcp_tunnel=1 "
                        ">~/.kelvane/system.conf",
                        test_machine_t::anna);
    viewer.machine.output("for rules in fwd.local.10.0.0.2=8001@localhost:5432,8002@localhost:5432, "
                          "bwd.local.10.0.0.2=9001@localhost:5433,9002@localhost:5433,; "
                          "do echo kl.session.tcp_tunneling.$rules; done >>~/.kelvane/user.conf",
                          test_machine_t::anna);
    const child_process_t databases[] = {start_database(host, 5432, "his"),
                                         start_database(viewer, 5433, "mine")};
    std::optional<child_process_t> here = start_database(viewer, 8001, "another"),
                                   there = start_database(host, 9001, "another");
    EXPECT_TRUE(finds(viewer, 8001, "another") && finds(host, 9001, "another"));
    viewer.open_window();
    host.open_window();
    host.own_address();
    viewer.call("10.0.0.2");
    host.desktop.click("Accept");

    viewer.desktop.wait_for(
        "These ports of your tunnels are not available: Local port 8001, Remote port 9001. "
        "Another program uses them, or they may not be opened there. The other tunnels "
        "work.");
    EXPECT_TRUE(finds(viewer, 8002, "his") && finds(host, 9002, "mine"));
    here.reset();
    there.reset();
    EXPECT_TRUE(finds(viewer, 8001, "his") && finds(host, 9001, "mine"));
}

} // namespace
} // namespace app
