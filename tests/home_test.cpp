// The first page, as whoever sees it on two days uses it.

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <sstream>

#include "base/system/clocks.h"
#include "desktop/test_bus.h"
#include "test_people.h"

namespace app {
namespace {

TEST_F(machines_test_t, leads_back_to_whom_one_has_called) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t other = host.start({PROGRAM});
    host.own_address();
    const auto leave = [&] {
        host.desktop.click("Accept");
        viewer.wait_until_in();
        viewer.desktop.click(point_t{115, 46}); // the cross of its tab
        viewer.desktop.wait_for("Remote Device");
    };
    viewer.open_window();
    viewer.turn_to("Kelvane");
    viewer.desktop.type("10.0.0.2"); // the service is still starting
    viewer.desktop.press("Return");
    leave();

    viewer.open_window(); // the next day
    const std::string tile = "10.0.0.2, Not Monitored";
    viewer.double_click(viewer.desktop.wait_for(tile).place.center(),
                        [&] { return !viewer.desktop.shows(tile); });
    leave();
    viewer.turn_to("Kelvane");
    viewer.desktop.press("ctrl+a");
    viewer.desktop.type("0.0");
    viewer.desktop.press("Down");
    viewer.desktop.press("Return");
    leave();
}

// As over a remote shell, or by cron.
TEST_F(machines_test_t, finds_its_users_screen_where_nothing_names_it) {
    person_t person;
    person.open_paper(); // a program that knows it
    const child_process_t window = person.start({"env", "-u", "DISPLAY", PROGRAM});
    person.desktop.wait_for("Remote Device");
}

// What one window changes, the others of that user show at once, and leave him what he does there: in each he
// has written half an address, and selected a computer. WINDOWS=6 opens more.
TEST_F(machines_test_t, shows_the_same_in_all_windows) {
    const char* const wanted = std::getenv("WINDOWS");
    const size_t count = wanted ? std::stoul(wanted) : 3;
    person_t person;
    test_desktop_t& desktop = person.desktop;
    const child_process_t relay = person.machine.start(
        {.arguments = {"sh", "-c", "exec relay_server /tmp/relay </dev/null >/tmp/settings"}});
    const child_process_t login_manager = person.machine.run([&] { run_login_manager(desktop.display()); });
    std::string bus;
    ASSERT_TRUE(eventually([&] {
        bus = read_file(person.machine.file("/tmp/bus"));
        return bus != "" && read_file(person.machine.file("/tmp/settings")).ends_with("\n\n");
    }));
    person.machine.output("mkdir /etc/kelvane; cp /tmp/settings /etc/kelvane/system.conf; "
                          "echo kl.features.discovery=false >>/etc/kelvane/system.conf"); // it takes room
    person.machine.output("echo 'kl.roster.favorites=10.0.0.2,,Office,fav;10.0.0.3,,Workshop,fav\n"
                          "kl.roster.items=10.0.0.4,,Cellar,;10.0.0.5,,Garage,' >>~/.kelvane/user.conf",
                          test_machine_t::anna);
    const child_process_t service = person.machine.start(
        {.arguments = {PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus}});
    ASSERT_TRUE(eventually([&] { return person.machine.output("kelvane --get-status") == "online"; }));

    const auto windows_with = [&](const std::string& text) {
        return static_cast<size_t>(std::ranges::count_if(
            desktop.shown(), [&](const auto& shown) { return shown.text.starts_with(text); }));
    };
    int64_t slowest = 0;
    const auto expect = [&](const std::string& text, size_t windows) {
        const stopwatch_t time;
        EXPECT_TRUE(eventually([&] { return windows_with(text) == windows; })) << text;
        slowest = std::max(slowest, static_cast<int64_t>(time.elapsed() / 1000));
    };
    std::vector<child_process_t> windows;
    for (size_t i = 1; i <= count; ++i) {
        windows.push_back(person.start({PROGRAM}));
        expect("Workshop, ", i);
        desktop.click("Workshop, 10.0.0.3, Not Monitored");
    }
    std::vector<std::string> numbers;
    ASSERT_TRUE(eventually([&] { // it fails where a tooltip goes meanwhile
        std::istringstream found(
            desktop.run({"sh", "-c", "xdotool search --onlyvisible --name '^Kelvane$' || true"}));
        numbers.assign(std::istream_iterator<std::string>(found), {});
        return numbers.size() == count;
    }));
    const auto turn_to = [&](size_t window) {
        desktop.run({"xdotool", "windowactivate", "--sync", numbers[window]});
    };
    const auto rename = [&](const char* name) { // what is selected
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type(name);
        desktop.press("Return");
        expect(std::string(name) + ", ", count);
    };
    slowest = 0;
    desktop.click("Office, 10.0.0.2, Not Monitored");
    rename("Attic");
    desktop.click("Cellar, 10.0.0.4, Not Monitored");
    desktop.press("Delete");
    expect("Cellar, ", 0);
    desktop.click(desktop.wait_for("Your Address").place.center() + point_t{0, 40}, 3);
    desktop.click("Choose alias...");
    EXPECT_TRUE(eventually([&] {
        desktop.click("Register"); // which takes clicks once the relay has said that the name is free
        return desktop.shows("The alias machine@kl has been registered.");
    }));
    desktop.click("Close");
    expect("machine@kl", count);
    EXPECT_EQ(person.machine.output("kelvane --get-alias"), "machine@kl");
    RecordProperty("news_ms", static_cast<int>(slowest));

    // The others still have whom they have selected, on the page and above it.
    EXPECT_EQ(windows_with("10.0.0.3"), 2 * (count - 1));
    for (size_t i = 0; i + 1 < count; ++i) {
        turn_to(i);
        rename(i % 2 == 0 ? "Barn" : "Workshop");
    }
}

} // namespace
} // namespace app
