#pragma once

#include "desktop/test_bus.h"
#include "test_pair.h"

// For tests only: a computer with a service of root's, as installed ones have it, and Anna at its screen.
namespace app {

struct office_t : computer_t {
    // What callers may do there, separated by spaces.
    explicit office_t(const std::string& rights = "", const char* service_program = PROGRAM)
        : computer_t(""), program(service_program) {
        machine.output("mkdir -p /etc/kelvane; for right in " + rights +
                       "; do echo kl.security.permission_profiles._default.permissions.$right=1; done "
                       ">/etc/kelvane/system.conf");
        login_manager.emplace(machine.run([] { run_login_manager(display, anna); }));
        std::vector<std::string> all = environment();
        all.insert(all.end(), {"XDG_SEAT=seat0", "XDG_SESSION_ID=1"});
        desktop.emplace(
            machine.start({.arguments = {"sleep", "infinity"}, .environment = all, .user_id = anna}));
        EXPECT_TRUE(eventually([&] { return !read_file(machine.file("/tmp/bus")).empty(); }));
        start_root_service();
        machine.output("echo '" + std::string(password) + "' | kelvane --set-password");
    }
    void start_root_service() {
        root_service.reset();
        root_service.emplace(machine.start(
            {.arguments = {program, "--service"},
             .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + read_file(machine.file("/tmp/bus"))}}));
        EXPECT_TRUE(eventually([&] { return machine.output("kelvane --get-id") == "0"; }));
    }

    const char* const program;
    std::optional<child_process_t> login_manager, desktop, root_service;
};

} // namespace app
