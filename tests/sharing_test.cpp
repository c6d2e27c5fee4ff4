#include <gtest/gtest.h>

#include "base/test_desktop.h"
#include "net/test_network.h"

// Two people at two computers, with nothing but their screens, keyboards and pointers.
namespace app {
namespace {

using vorlix::test_machine_t;

constexpr uint32_t anna = test_machine_t::anna;

// A desktop whose folder the machine's programs see, too.
test_desktop_t desktop_of(const test_machine_t& machine) {
    struct folder_t {
        explicit folder_t(const std::string& path) { setenv("TMPDIR", path.c_str(), 1); }
        ~folder_t() { unsetenv("TMPDIR"); }
    };
    const folder_t folder(machine.file("/tmp"));
    return test_desktop_t({1024, 768});
}

// A computer, and the person in front of it.
class person_t {
public:
    person_t() {
        const std::string socket = "/tmp/.X11-unix/X" + desktop.display().substr(1);
        machine.output("mkdir -m 1777 /tmp/.X11-unix", anna);
        std::filesystem::create_hard_link(socket, machine.file(socket));
        desktop.start_window_manager();
    }
    child_process_t start(std::vector<std::string> arguments) const {
        const std::string folder = std::filesystem::path(desktop.path("")).parent_path().filename();
        return machine.start({.arguments = std::move(arguments),
                              .environment = {"DISPLAY=" + desktop.display(), "WINDOW_TEXTS=/tmp/" + folder},
                              .user_id = anna,
                              .output = machine.file("/tmp/output")});
    }
    void open_window() {
        window_.emplace(start({PROGRAM}));
        desktop.wait_for("Remote Device");
    }
    void call(const std::string& address) {
        desktop.type(address);
        desktop.press("Return");
    }
    // The window in which he decides is an icon since he has accepted, which he clicks.
    void turn_to_callers() {
        const std::string own = machine.output("pgrep -f -- '[-]-backend' | tr -d '\\n'");
        EXPECT_TRUE(eventually([&] {
            desktop.run(
                {"xdotool", "search", "--all", "--pid", own, "--name", "^Kelvane$", "windowmap", "%@"});
            return desktop.shows("Disconnect");
        }));
    }
    bool has_backend() const { return machine.output("pgrep -f -- '[-]-backend'") != ""; }
    std::string trace() const { return machine.output("cat /home/anna/.kelvane/*.trace /tmp/output"); }

    test_machine_t machine;
    test_desktop_t desktop = desktop_of(machine);

private:
    std::optional<child_process_t> window_;
};

class sharing : public testing::Test {
protected:
    void SetUp() override {
        if (getuid() != 0)
            GTEST_SKIP() << "needs root";
    }
};

TEST_F(sharing, lets_two_people_write_one_text) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    host.open_window();
    const child_process_t paper =
        host.start({"xterm", "-T", "paper", "-geometry", "40x8-0-0", "-e", "cat >/tmp/text"});
    const point_t on_paper = host.desktop.wait_for_window("paper").center();
    const auto has_text = [&](const std::string& text) {
        return eventually([&] { return host.machine.output("cat /tmp/text") == text; });
    };

    viewer.call(host.desktop.wait_for("10.0.0.2").text); // as the host's window says
    host.desktop.wait_for("(10.0.0.1)");
    host.desktop.click("Accept");
    viewer.desktop.wait_for("Privacy mode on remote screen deactivated");
    host.desktop.run({"xdotool", "search", "--name", "^paper$", "windowactivate"});
    host.desktop.click(on_paper);
    host.desktop.type("Dear Ben,\n");
    EXPECT_TRUE(has_text("Dear Ben,\n"));
    viewer.desktop.type("how are you?");
    viewer.desktop.press("Return");
    EXPECT_TRUE(has_text("Dear Ben,\nhow are you?\n")) << host.machine.output("cat /tmp/text");

    // A picture of it is kept, and the whole screen used for it.
    viewer.desktop.click("Actions");
    viewer.desktop.click("Take screenshot");
    EXPECT_TRUE(eventually(
        [&] { return viewer.machine.output("find ~ -name 'Kelvane *.png' -size +1k", anna) != ""; }));
    for (const bool is_full : {true, false}) {
        viewer.desktop.click("Display settings");
        viewer.desktop.click("Fullscreen mode");
        viewer.desktop.move({500, 400});
        viewer.desktop.move({510, 410});
        EXPECT_TRUE(eventually([&] { return viewer.desktop.shows("Actions") != is_full; }));
        viewer.desktop.move({500, 0});
    }

    // The host ends it, and the viewer reads why.
    host.turn_to_callers();
    host.desktop.click("Disconnect");
    viewer.desktop.wait_for("The session was closed by the remote user.");
    viewer.desktop.click("OK");
    host.desktop.click("Close");
    EXPECT_TRUE(eventually([&] { return !host.has_backend(); }));

    // From the same windows the next one starts, which the viewer ends.
    viewer.desktop.wait_for("Remote Device");
    viewer.desktop.click("Connect");
    host.desktop.wait_for("(10.0.0.1)");
    viewer.desktop.click("Cancel");
    host.desktop.wait_for("The session was closed by the remote user.");
    host.desktop.click("Close");
    EXPECT_TRUE(eventually([&] { return !host.has_backend(); }));
}

} // namespace
} // namespace app
