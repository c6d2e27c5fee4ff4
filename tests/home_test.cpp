// The first page, as whoever sees it on two days uses it.

#include <gtest/gtest.h>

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

} // namespace
} // namespace app
