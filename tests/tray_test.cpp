#include <gtest/gtest.h>

#include "desktop/test_bus.h"
#include "test_people.h"

// The program's icon beside the clock.
namespace app {
namespace {

using tray = machines_test_t;

constexpr char title[] = "Help & desk";

child_process_t open_panel(const person_t& person) {
    // Without the module that is made for our own windows.
    return person.start({"env", "-u", "GTK_MODULES", "trayer", "--edge", "top", "--widthtype", "request"});
}
std::string windows(const person_t& person) { // that the icon has opened
    return person.machine.output("pgrep -fc -- '[k]elvane --frontend'");
}

TEST_F(tray, is_there_for_as_long_as_its_user_wants) {
    person_t person;
    person.machine.output("echo 'kl.ui.window_title=" + std::string(title) + "' >>~/.kelvane/user.conf",
                          test_machine_t::anna);
    std::optional<child_process_t> panel(open_panel(person));
    person.open_window();
    const auto has_icon = [&] { return person.desktop.shows(title); };
    person.desktop.wait_for(title);

    // The panel dies, and comes back.
    panel.reset();
    EXPECT_TRUE(eventually([&] { return !has_icon(); }));
    panel.emplace(open_panel(person));
    person.desktop.click(title);
    EXPECT_TRUE(eventually([&] { return windows(person) == "1\n"; }));
    person.desktop.click(title, 3);
    person.desktop.wait_for("Quit");
    person.desktop.press("Down"); // "New Session", which stands in the window, too
    person.desktop.press("Return");
    EXPECT_TRUE(eventually([&] { return windows(person) == "2\n"; }));
    person.send("KILL", "kelvane --frontend");

    // Somebody kills it. It comes back until its user has quit it.
    person.send("KILL", "--tray");
    EXPECT_TRUE(eventually([&] { return !has_icon(); }));
    person.desktop.click(title, 3);
    person.desktop.click("Quit");
    EXPECT_TRUE(eventually([&] { return !person.has("--tray"); }));
    sleep_ms(3000);
    EXPECT_FALSE(person.has("--tray"));
    EXPECT_TRUE(person.has("--local-service"));
}

TEST_F(tray, belongs_to_who_is_at_the_screen) {
    person_t person;
    const std::string autostart = "/etc/xdg/autostart/kelvane_global_tray.desktop";
    const child_process_t login_manager =
        person.machine.run([&] { run_login_manager(person.desktop.display()); });
    std::string bus;
    ASSERT_TRUE(eventually([&] { return (bus = read_file(person.machine.file("/tmp/bus"))) != ""; }));
    const auto start = [&](std::vector<std::string> arguments, uint32_t user) {
        std::vector<std::string> environment = person.environment();
        environment.insert(environment.end(),
                           {"XDG_SEAT=seat0", "XDG_SESSION_ID=1", "DBUS_SYSTEM_BUS_ADDRESS=" + bus});
        return person.machine.start(
            {.arguments = std::move(arguments), .environment = environment, .user_id = user});
    };
    const child_process_t desktop = start({"sleep", "1000"}, test_machine_t::anna);
    const child_process_t panel = open_panel(person);
    std::optional<child_process_t> service(start({PROGRAM, "--service"}, 0));
    person.desktop.wait_for("Kelvane");
    EXPECT_EQ(person.machine.output("stat -c %a " + autostart), "644\n");

    // One is enough.
    EXPECT_EQ(start({PROGRAM, "--tray"}, test_machine_t::anna).wait(), 0);
    EXPECT_EQ(start({PROGRAM, "--tray"}, 0).wait(), 0);

    // Its user is tired of the icon, and nobody else notices.
    person.desktop.click("Kelvane", 3);
    person.desktop.click("Quit");
    EXPECT_TRUE(eventually([&] { return !person.has("--tray"); }));
    EXPECT_EQ(person.machine.output(PROGRAM " --get-id"), "0");

    // It goes with the service, and comes with the next one.
    service.reset();
    service.emplace(start({PROGRAM, "--service"}, 0));
    person.desktop.wait_for("Kelvane");
    person.send("TERM", "--service");
    EXPECT_TRUE(eventually([&] { return !person.has("--tray") && !person.has("--service"); }));
    EXPECT_EQ(person.machine.output("ls " + autostart + " 2>/dev/null"), "");
}

} // namespace
} // namespace app
