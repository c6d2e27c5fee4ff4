/*
 * Drives a login screen from outside: a login manager and an idle process run as user 105, the
 * service runs without a user's session, and a second machine calls it twice with a password. On
 * the host's display the test drags the session's window, puts it away and finally ends the
 * session through it. The steps build on each other: the bus address is needed to start the
 * service, the service must answer before it takes the password, and recording is switched on
 * before the first call, since its files are looked for right after that.
 */
#include <gtest/gtest.h>

#include "desktop/test_bus.h"
#include "test_answer.h"
#include "test_people.h"

// Nobody has logged in yet: the screen belongs to the login manager's own user, and no window manager runs.
namespace app {
namespace {

using login_screen = machines_test_t;

// Must agree with the lines written to /etc/passwd and /etc/group below, as processes are started
// by this number.
constexpr uint32_t greeter = 105;

TEST_F(login_screen, tells_who_is_connected) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    // With the window manager gone, the drag and the clicks on the title below can only be
    // answered by the program itself.
    host.desktop.run({"openbox", "--exit"});
    host.machine.output("echo 'greeter:x:105:105::/home/greeter:/bin/sh' >>/etc/passwd; "
                        "echo 'greeter:x:105:' >>/etc/group; "
                        "mkdir /home/greeter && chown 105:105 /home/greeter");
    const child_process_t login_manager =
        host.machine.run([&] { run_login_manager(host.desktop.display(), greeter, "greeter"); });
    std::vector<std::string> environment = host.environment();
    environment.insert(environment.end(), {"XDG_SEAT=seat0", "XDG_SESSION_ID=1"});
    const child_process_t question =
        host.machine.start({.arguments = {"sleep", "1000"}, .environment = environment, .user_id = greeter});
    std::string bus;
    // The assignment inside the condition keeps the text that ended the wait. It is an assertion
    // because the service is started with this address.
    ASSERT_TRUE(eventually([&] { return (bus = read_file(host.machine.file("/tmp/bus"))) != ""; }));
    const child_process_t service = host.machine.start(
        {.arguments = {PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus}});
    ASSERT_TRUE(eventually([&] { return host.machine.output("kelvane --get-id") == "0"; }));
    EXPECT_EQ(host.machine.output("echo secret | kelvane --set-password"), "");

    const auto log_in = [&] {
        viewer.call("10.0.0.2");
        viewer.desktop.wait_for("Password required.");
        answer(viewer.desktop, "secret", [&] { return !viewer.desktop.shows("Password required."); });
        viewer.wait_until_in();
        host.desktop.wait_for("Connected to 10.0.0.1.");
    };
    // The window is looked up at each click, since it has been moved meanwhile. With its right
    // edge at 1000, click_title(41) hits x = 959.
    const auto click_title = [&](int from_right) {
        const rect_t window = host.desktop.wait_for_window("Kelvane");
        host.desktop.click(point_t{window.right - from_right, window.top + 15});
    };

    // The administrator wants a film of each session here. Root's window doesn't tell what it shows.
    {
        const child_process_t settings = host.machine.start(
            {.arguments = {PROGRAM, "--admin-settings:recording"}, .environment = host.environment()});
        const point_t only_box{338, 153};
        // A white pixel shows that the box has been drawn; a click before that would be lost.
        EXPECT_TRUE(eventually([&] { return host.desktop.pixel(only_box) == "#FFFFFF"; }));
        host.desktop.click(only_box);
        EXPECT_TRUE(eventually(
            [&] { return host.machine.output("grep -r auto_start.incoming.admin=1 /etc/kelvane") != ""; }));
    }

    // It moves by its title.
    log_in();
    EXPECT_TRUE(eventually([&] { return host.machine.output("ls /etc/kelvane/recordings") != ""; }));
    EXPECT_FALSE(host.has("--tray"));
    const point_t before = host.desktop.wait_for_window("Kelvane").top_left();
    host.desktop.move(before + point_t{100, 15});
    host.desktop.hold();
    int count = 0;
    EXPECT_TRUE(eventually([&] {
        // The pointer took hold at (100, 15) inside the window, so a move to (250, 115) shifts it
        // by (150, 100). Changing between 250 and 251 makes each try a real movement, which is why
        // x may also be 151.
        host.desktop.move(before + point_t{250 + ++count % 2, 115});
        const point_t after = host.desktop.wait_for_window("Kelvane").top_left() - before;
        return after.x >= 150 && after.y == 100;
    }));
    host.desktop.release();

    // Put away, it comes with the next one.
    click_title(41);
    EXPECT_TRUE(eventually([&] { return !host.desktop.shows("Disconnect"); }));
    EXPECT_TRUE(viewer.leads(host));
    viewer.close_window();
    viewer.open_window();
    log_in();
    click_title(15);
    viewer.desktop.wait_for("The session was closed by the remote user.");
    EXPECT_TRUE(eventually([&] { return !host.has("--backend"); }));
}

} // namespace
} // namespace app
