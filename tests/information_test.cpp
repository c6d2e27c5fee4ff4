#include "base/system/clocks.h"
#include "test_people.h"

// What the other computer is, where its user lets somebody know.
namespace app {
namespace {

using information = machines_test_t;

TEST_F(information, of_another_computer_is_what_its_own_tools_say) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    host.machine.output("hostname annas-pc; ip route add default via 10.0.0.1");
    viewer.open_window();
    host.open_window();
    viewer.call(host.own_address());
    host.desktop.click("Accept");
    viewer.wait_until_in();
    const char* const pictures = "Privacy mode on remote screen deactivated"; // at the address field's end
    viewer.desktop.click(pictures);
    const uint64_t begin = monotonic_ms();
    viewer.desktop.wait_for("annas-pc");
    RecordProperty("milliseconds", static_cast<int>(monotonic_ms() - begin));
    for (const char* const fact : {"anna", "10.0.0.2", "1024"})
        viewer.desktop.wait_for(fact);
    viewer.desktop.press("Escape");

    host.turn_to_callers();
    host.desktop.click("more...");
    host.desktop.click("Request system information");
    EXPECT_TRUE(eventually([&] { // he may be asked before the host's word has come
        viewer.desktop.press("Escape");
        viewer.desktop.click(pictures);
        viewer.desktop.wait_for("n/a");
        return !viewer.desktop.shows("annas-pc");
    }));
}

} // namespace
} // namespace app
