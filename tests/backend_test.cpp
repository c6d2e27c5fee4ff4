#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>

#include "input/key_codes.h"
#include "test_viewer.h"

// The computer that is seen, behind a real service, with a desktop. The user there is that of
// host_program.cpp: he lets everybody in.
namespace app {
namespace {

constexpr uint32_t anna = test_machine_t::anna;

// The machine gets a desktop of the test as its display.
void put_in_front(const test_machine_t& machine, const test_desktop_t& desktop) {
    const std::string socket = "/tmp/.X11-unix/X" + desktop.display().substr(1);
    machine.output("mkdir -m 1777 /tmp/.X11-unix", anna);
    std::filesystem::create_hard_link(socket, machine.file(socket));
}

struct host_t {
    host_t() {
        put_in_front(machine, desktop);
        machine.output("mkdir ~/.kelvane; echo kl.security.interactive_access=0 >~/.kelvane/system.conf",
                       anna);
        service.emplace(machine.start({.arguments = {HOST_PROGRAM, "--local-service"},
                                       .environment = {"DISPLAY=" + desktop.display()},
                                       .user_id = anna}));
        EXPECT_TRUE(eventually([&] { return machine.output("ss -Hltn 'sport = 7070'") != ""; }));
    }
    std::string notes() const { return read_file(machine.file("/tmp/host")); }
    bool is_dark() const {
        return desktop.run({"xrandr", "--verbose"}).find("Brightness: 0") != std::string::npos;
    }
    bool has_backend() const { return machine.output("pgrep -f -- '[-]-backend'") != ""; }

    test_desktop_t desktop{{800, 600}, test_desktop_t::server_t::monitors};
    test_machine_t machine;
    std::optional<child_process_t> service;
};

class backend : public testing::Test {
protected:
    void SetUp() override {
        if (getuid() != 0)
            GTEST_SKIP() << "needs root";
    }
};

// Somebody works there in private, until the test ends him.
child_process_t work_in_private(const test_machine_t& machine, const std::string& display) {
    return machine.run([&] {
        become(anna, "anna", display);
        log_set_file_path("/tmp/viewer.trace");
        test_frontend_t frontend;
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = ""});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        frontend.on_ui([&] {
            session->request_permission(permission_id_t::block_input, true);
            session->request_permission(permission_id_t::privacy_feature, true);
        });
        for (;;)
            pause();
    });
}

TEST_F(backend, gives_the_desktop_back_when_it_is_killed) {
    const host_t host;
    const test_desktop_t own_desktop;
    const test_machine_t viewer;
    put_in_front(viewer, own_desktop);
    test_machine_t::join(viewer, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t service =
        viewer.start({.arguments = {PROGRAM, "--local-service"}, .user_id = anna});
    ASSERT_TRUE(eventually([&] { return viewer.output("ss -Hltn 'sport = 7070'") != ""; }));
    std::optional<child_process_t> frontend(work_in_private(viewer, own_desktop.display()));
    ASSERT_TRUE(eventually([&] { return host.is_dark(); })) << host.notes();
    host.machine.output("pkill -KILL -f -- '[-]-backend'");
    frontend->kill();
    EXPECT_TRUE(eventually([&] { return !host.is_dark() && !host.has_backend(); })) << host.notes();
}

} // namespace
} // namespace app
