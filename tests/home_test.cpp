// The first page, as whoever sees it on two days uses it.

#include <gtest/gtest.h>

#include <chrono>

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
        viewer.desktop.click(point_t{115, 36}); // the cross of its tab
        viewer.desktop.wait_for("Remote Device");
    };
    viewer.open_window();
    viewer.desktop.wait_for_window("Kelvane");
    viewer.desktop.type("10.0.0.2"); // the service is still starting
    viewer.desktop.press("Return");
    leave();

    viewer.open_window(); // the next day
    const std::string tile = "10.0.0.2, Not Monitored";
    viewer.desktop.move(viewer.desktop.wait_for(tile).place.center());
    viewer.desktop.run({"xdotool", "click", "--repeat", "2", "--delay", "50", "1"});
    leave();
    viewer.turn_to("Kelvane");
    viewer.desktop.press("ctrl+a");
    viewer.desktop.type("0.0");
    viewer.desktop.press("Down");
    viewer.desktop.press("Return");
    leave();
}

// What one window changes, the others of that user show at once, whatever he does there. WINDOWS=6 opens
// more.
TEST_F(machines_test_t, shows_the_same_computers_in_all_windows) {
    const char* const wanted = std::getenv("WINDOWS");
    const size_t count = wanted ? std::stoul(wanted) : 3;
    person_t person;
    person.machine.output("echo 'kl.roster.favorites=10.0.0.2,,Office,fav;10.0.0.3,,Workshop,fav' "
                          ">>~/.kelvane/user.conf",
                          test_machine_t::anna);
    const auto windows_with = [&](const std::string& text) {
        return static_cast<size_t>(std::ranges::count_if(
            person.desktop.shown(), [&](const auto& shown) { return shown.text.starts_with(text); }));
    };
    std::vector<child_process_t> windows;
    for (size_t i = 1; i <= count; ++i) {
        windows.push_back(person.start({PROGRAM}));
        ASSERT_TRUE(eventually([&] { return windows_with("Workshop, ") == i; })) << i;
    }
    person.desktop.type("10.0.0.9"); // half an address, in the last one
    person.desktop.click("Office, 10.0.0.2, Not Monitored");
    person.desktop.press("F2");
    person.desktop.press("ctrl+a");
    person.desktop.type("Attic");
    const auto begin = std::chrono::steady_clock::now();
    person.desktop.press("Return");
    EXPECT_TRUE(eventually([&] { return windows_with("Attic, ") == count; }));
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
    RecordProperty("news_ms", static_cast<int>(time.count() * 1000));
    EXPECT_TRUE(person.desktop.shows("10.0.0.9"));
    person.desktop.press("Delete");
    EXPECT_TRUE(eventually([&] { return windows_with("Attic, ") == 0; }));
    EXPECT_EQ(windows_with("Workshop, "), count);
}

} // namespace
} // namespace app
