#include "test_people.h"

namespace app {
namespace {

using typing = machines_test_t;

// Text expanders, on-screen keyboards and the like lend each character that the viewer's keyboard lacks a
// keycode for a moment. On a busy machine nobody sees every one in time, so that each attempt is slower.
TEST_F(typing, by_another_program_arrives_at_the_other_computer) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    host.open_window();
    viewer.open_window();
    const child_process_t paper = host.start({"env",
                                              "LC_ALL=C.UTF-8",
                                              "xterm",
                                              "-u8",
                                              "-T",
                                              "paper",
                                              "-geometry",
                                              "60x8-0-0",
                                              "-e",
                                              "cat >/tmp/text"});
    host.desktop.wait_for_window("paper");
    viewer.call(host.own_address());
    host.desktop.click("Accept");
    viewer.wait_until_in();
    host.turn_to("paper");

    const std::string line = "Grüße, привет, Ελλάδα, שלום (12) the end!";
    uint32_t delay_ms = 6;
    EXPECT_TRUE(eventually([&] {
        delay_ms = std::min(2 * delay_ms, 400u); // a busy computer reads a key after its meaning has changed
        const std::string before = host.text(), delay = std::to_string(delay_ms);
        viewer.desktop.run({"xdotool", "type", "--delay", delay, "--args", "1", line, "key", "Return"});
        std::string written;
        eventually([&] { return (written = host.text().substr(before.size())).ends_with("\n"); });
        return written == line + "\n";
    })) << host.text();
}

} // namespace
} // namespace app
