#pragma once

#include <gtest/gtest.h>

#include "base/system/version.h"
#include "input/test_typing.h"
#include "net/test_network.h"

// For tests only: people at their computers, who have nothing but their screens, keyboards and pointers.
//
//   person_t viewer, host;
//   test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
//   viewer.open_window();
//   host.open_window();
//   viewer.call(host.own_address());
//   host.desktop.click("Accept");
//   viewer.wait_until_in();
namespace app {

using vorlix::machines_test_t;
using vorlix::test_machine_t;

class person_t {
public:
    explicit person_t(test_desktop_t::server_t server = test_desktop_t::server_t::plain,
                      extent_t screen = {1024, 768})
        : desktop(desktop_of(machine, server, screen)) {
        machine.connect_screen(desktop);
        desktop.start_window_manager();
        machine.output("umask 077; mkdir ~/.kelvane; echo kl.ui.install.new_update=" +
                           std::string(version_text) + " >~/.kelvane/user.conf", // he has read what is new
                       user);
    }
    std::vector<std::string> environment() const {
        const std::string folder = std::filesystem::path(desktop.path("")).parent_path().filename();
        return {"DISPLAY=" + desktop.display(),
                "WINDOW_TEXTS=/tmp/" + folder,
                "DBUS_SESSION_BUS_ADDRESS=unix:path=/nowhere"}; // else some program starts one
    }
    child_process_t start(std::vector<std::string> arguments) const {
        return machine.start({.arguments = std::move(arguments),
                              .environment = environment(),
                              .user_id = user,
                              .output = machine.file("/tmp/output")});
    }

    void open_window() { window_.emplace(start({PROGRAM})); }
    // What it tells others: an ID or an address.
    std::string own_address() const {
        std::string address;
        EXPECT_TRUE(eventually([&] {
            for (const test_desktop_t::shown_t& shown : desktop.shown()) {
                if (shown.text.size() > 6 &&
                    shown.text.find_first_not_of("0123456789. ") == std::string::npos)
                    address = shown.text;
            }
            return !address.empty();
        }));
        return address;
    }
    void call(const std::string& address) {
        desktop.wait_for("Remote Device");
        turn_to("Kelvane");
        desktop.press("ctrl+a");
        desktop.type(address);
        desktop.press("Return");
    }
    void wait_until_in() const { // and the picture is there
        desktop.wait_for("Privacy mode on remote screen deactivated");
        EXPECT_TRUE(eventually([&] { // a new dialog can't be clicked, nor is it told here, for half a second
            const bool has_dialog = desktop.shows("Cancel");
            sleep_ms(has_dialog ? 0 : 700);
            return !has_dialog && !desktop.shows("Cancel");
        }));
    }
    void choose(const std::string& menu, const std::string& item) {
        desktop.click(menu);
        desktop.click(item);
    }
    // Opens a menu, and leaves it. By then, his window has seen all that he did before. It tells whether the
    // item is on.
    bool look_at(const std::string& menu, const std::string& item) {
        desktop.click(menu);
        desktop.wait_for(item);
        const bool is_on = desktop.shows("✓ " + item);
        desktop.press("Escape");
        EXPECT_TRUE(eventually([&] { return !desktop.shows(item); }));
        return is_on;
    }
    // The window in which he decides is an icon since he has accepted, which he clicks. It says this.
    void turn_to_callers(const std::string& text = "Disconnect") const {
        EXPECT_TRUE(eventually([&] {
            for_callers_window("xdotool windowmap $window");
            return desktop.shows(text);
        })) << text;
    }

    // Whether that window's icon calls for him.
    bool is_asked_to_look() const {
        std::string hints;
        EXPECT_TRUE(eventually([&] { // the search fails where some window goes meanwhile
            return (hints = for_callers_window("xprop -id $window WM_HINTS")) != "";
        }));
        return hints.find("urgency hint bit is set") != hints.npos;
    }

    // Another program, in which he writes.
    void open_paper() {
        paper_.emplace(start({"xterm", "-T", "paper", "-geometry", "40x8-0-0", "-e", "cat >/tmp/text"}));
        desktop.wait_for_window("paper");
    }
    void turn_to(const std::string& window) const {
        EXPECT_TRUE(eventually([&] {
            const std::string name = test_desktop_t::titled(window);
            return search({"--onlyvisible", "--name", name, "windowactivate"}) &&
                   search({"--name", name, "getactivewindow", "getwindowname"}, window);
        })) << window;
    }
    // Wherever his keys go, without a pause, and with the Return key at each end of a line.
    void write(const std::string& text) const {
        std::vector<std::string> keys = {"xdotool"};
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line);) {
            keys.insert(keys.end(), {"type", "--delay", "5", "--args", "1", line});
            if (!lines.eof())
                keys.insert(keys.end(), {"key", "Return"});
        }
        desktop.run(keys);
    }
    // Until that has worked: on a busy machine, the two clicks can lie too far apart.
    template <class Condition>
    void double_click(point_t at, Condition has_worked) {
        desktop.move(at);
        EXPECT_TRUE(eventually([&] {
            desktop.run({"xdotool", "click", "--repeat", "2", "--delay", "50", "1"});
            for (int wait = 0; wait < 100 && !has_worked(); ++wait)
                sleep_ms(100);
            return has_worked();
        }));
    }
    std::string text() const { return read_file(machine.file("/tmp/text")); }
    bool has_text(const std::string& wanted) const {
        return eventually([&] { return text() == wanted; });
    }

    // Whether the other's pointer follows his.
    bool leads(const person_t& other) {
        const point_t before = pointer_state(other.desktop).place;
        int count = 0;
        return eventually([&] {
            desktop.move({400 + ++count % 100, 400});
            return pointer_state(other.desktop).place != before;
        });
    }

    // All processes of the program, and what lies in the folders for what doesn't stay. The build may lie
    // there, too, and goes on.
    std::string traces() const {
        return machine.output("pgrep -a kelvane | cut -d' ' -f2- | sort; find /tmp /run -type d "
                              "\\( -path /tmp/etc -o -exec test -e '{}/CMakeCache.txt' ';' \\) "
                              "-prune -o ! -type d ! -name '*.texts' -print | sort");
    }
    // What runs on his computer, such as "--backend", and a signal for it.
    bool has(const std::string& process) const {
        return machine.output("pgrep -f -- '" + hidden(process) + "'") != "";
    }
    void send(const std::string& signal, const std::string& process) const {
        machine.output("pkill -" + signal + " -f -- '" + hidden(process) + "'");
    }
    void close_window() { window_.reset(); } // by force
    std::string trace() const { return machine.output("cat /home/anna/.kelvane/*.trace /tmp/output"); }

    test_machine_t machine;
    test_desktop_t desktop;

private:
    static constexpr uint32_t user = test_machine_t::anna;

    // Its folder is one that the machine's programs see, too.
    static test_desktop_t desktop_of(const test_machine_t& machine, test_desktop_t::server_t server,
                                     extent_t screen) {
        struct folder_t {
            explicit folder_t(const std::string& path) { setenv("TMPDIR", path.c_str(), 1); }
            ~folder_t() { unsetenv("TMPDIR"); }
        };
        const folder_t folder(machine.file("/tmp"));
        return test_desktop_t(screen, server);
    }
    // A backend that starts another program, or ends, has a twin for a moment, which has no window.
    std::string for_callers_window(const std::string& command) const {
        return machine.output("export DISPLAY=" + desktop.display() +
                              "; for process in $(pgrep -f -- '[-]-backend'); do "
                              "for window in $(xdotool search --all --pid $process --name '^Kelvane$'); do " +
                              command + "; done; done");
    }
    // Fails where a window goes in the middle of the search, too.
    bool search(std::vector<std::string> arguments, const std::string& result = "") const {
        arguments.insert(arguments.begin(), {"xdotool", "search"});
        try {
            return desktop.run(arguments).starts_with(result);
        } catch (const std::runtime_error&) {
            return false;
        }
    }
    // A pattern that doesn't match the shell that looks for it.
    static std::string hidden(const std::string& text) {
        return "[" + text.substr(0, 1) + "]" + text.substr(1);
    }

    std::optional<child_process_t> window_;
    std::optional<child_process_t> paper_;
};

// Both have a window open, and the host has let the viewer in.
inline void meet(person_t& viewer, person_t& host) {
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    host.open_window();
    viewer.call(host.own_address());
    host.desktop.click("Accept");
    viewer.wait_until_in();
}

} // namespace app
