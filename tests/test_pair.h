#pragma once

#include "test_viewer.h"
#include "used_service.h"

// For tests only: two computers, each with its network, its X server and its service. One sees the other,
// without windows.
namespace app {

constexpr uint32_t anna = test_machine_t::anna;
constexpr char display[] = ":5";
constexpr char password[] = "open sesame";

struct computer_t {
    explicit computer_t(const std::string& settings) {
        machine.output("mkdir -p ~/.kelvane; printf '" + settings + "' >~/.kelvane/system.conf", anna);
    }
    child_process_t start(std::vector<std::string> arguments) const {
        return machine.start(
            {.arguments = std::move(arguments), .environment = environment(), .user_id = anna});
    }
    std::vector<std::string> environment() const {
        std::vector<std::string> all = variables;
        all.push_back(std::string("DISPLAY=") + display);
        return all;
    }
    void start_service() {
        service.reset();
        service.emplace(machine, PROGRAM, environment());
    }

    test_machine_t machine;
    test_x_server_t server{
        test_program_t{.arguments = {"Xvfb", display, "-screen", "0", "800x600x24"}, .output = "/dev/null"},
        [this](const test_program_t& program) { return machine.start(program); }};
    std::optional<used_service_t> service;
    std::vector<std::string> variables;
};

// A host whose user has set a password, and a viewer.
struct pair_t {
    explicit pair_t(const std::string& host_settings = "") : host(host_settings) {
        host.machine
            .run([] {
                become(anna, "anna", display);
                set_password(password);
            })
            .wait();
        test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
        viewer.start_service();
        host.start_service();
    }

    // The viewer's part of a test runs on his machine, until the call that runs here meanwhile has returned.
    void view(const std::function<void(test_frontend_t&)>& test,
              const std::function<void()>& meanwhile = {}) {
        viewer.machine.output("rm -f /tmp/done");
        child_process_t process = viewer.machine.run([&] {
            become(anna, "anna", display);
            test_frontend_t frontend;
            test(frontend);
        });
        if (meanwhile)
            meanwhile();
        viewer.machine.output("touch /tmp/done");
        EXPECT_EQ(process.wait(), 0) << read_file(viewer.machine.file("/tmp/anna.trace"));
    }
    // Of the host, with a program that writes down what is typed. It takes the keys once the pointer is
    // there.
    child_process_t start_terminal() const {
        child_process_t terminal = host.start({"xterm", "-e", "cat >/tmp/typed"});
        EXPECT_TRUE(eventually([&] {
            return host.machine
                .output("DISPLAY=:5 xdotool search --onlyvisible --class xterm 2>&1; ls "
                        "/tmp/typed 2>/dev/null")
                .ends_with("/tmp/typed\n");
        }));
        return terminal;
    }
    static bool is_done() { return access("/tmp/done", F_OK) == 0; }

    std::string typed() const { return read_file(host.machine.file("/tmp/typed")); }
    std::string screen() const {
        return host.machine.output("DISPLAY=:5 import -window root -depth 8 rgb:-");
    }

    computer_t viewer{""};
    computer_t host;
};

} // namespace app
