#include <gtest/gtest.h>
#include <sys/socket.h>

#include <algorithm>
#include <deque>
#include <sstream>

#include "actor/test_run.h"
#include "desktop/test_bus.h"
#include "input/test_devices.h"
#include "link/test_node.h"
#include "test_viewer.h"
#include "used_service.h"

// The computer that is seen, behind a real service, with a desktop and its devices. The user there is that of
// host_program.cpp: he lets everybody in.
namespace app {
namespace {

using enum permission_id_t;

constexpr uint32_t anna = test_machine_t::anna;
constexpr int key_a = 38, key_b = 56; // as X counts them

struct host_t {
    explicit host_t(const std::string& path = std::getenv("PATH")) { // of its programs
        machine.connect_screen(desktop);
        machine.output("mkfifo -m 666 /tmp/orders; mkdir ~/.kelvane; "
                       "echo kl.security.interactive_access=0 >~/.kelvane/system.conf",
                       anna);
        std::string bus;
        EXPECT_TRUE(eventually([&] { return (bus = read_file(machine.file("/tmp/bus"))) != ""; }));
        service.emplace(
            machine,
            HOST_PROGRAM,
            std::vector{"DISPLAY=" + desktop.display(), "DBUS_SYSTEM_BUS_ADDRESS=" + bus, "PATH=" + path});
    }
    std::string notes() const { return read_file(machine.file("/tmp/host")); }
    // The user decides. On most computers, not even root may write into another user's pipe there.
    void order(const std::string& address, const std::string& order) const {
        machine.output("echo " + address + " " + order + " >/tmp/orders", anna);
    }
    void set(const std::string& address, permission_id_t permission, bool is_allowed) const {
        order(address,
              (is_allowed ? "allow " : "forbid ") + std::to_string(static_cast<uint32_t>(permission)));
    }

    bool is_dark() const {
        return desktop.run({"xrandr", "--verbose"}).find("Brightness: 0") != std::string::npos;
    }
    bool has_keyboard() const { // that of the local user
        constexpr int own_key = 53;
        keyboard.key(own_key, true);
        const bool works = std::ranges::count(keys_down(desktop), own_key) > 0;
        keyboard.key(own_key, false);
        return works;
    }
    bool is_free() const { return !is_dark() && has_keyboard(); }
    bool is_held(int key) const { return std::ranges::count(keys_down(desktop), key) > 0; }
    bool is_locked() const { return access(machine.file("/tmp/locked").c_str(), F_OK) == 0; }
    bool has_backend() const { return machine.output("pgrep -f -- '[-]-backend'") != ""; }

    test_desktop_t desktop{{800, 600}, test_desktop_t::server_t::devices};
    const real_device_t keyboard{desktop, "keyboard"};
    test_machine_t machine;
    const child_process_t login_manager = machine.run([this] { // it only notes that it should lock the screen
        run_login_manager(
            desktop.display(), anna, "user", "[('Lock', '', '', \"open('/tmp/locked', 'w')\")]");
    });
    std::optional<used_service_t> service;
};

// Somebody at another computer who sees the host, and does what the test says.
class viewer_t {
public:
    viewer_t(const host_t& host, const std::string& network, const test_desktop_t& desktop)
        : viewer_t(host.machine, network, desktop) {}
    viewer_t(const test_machine_t& host, const std::string& network, const test_desktop_t& desktop)
        : address(network + ".1") {
        machine.connect_screen(desktop);
        test_machine_t::join(machine, address, host, network + ".2");
        service_.emplace(machine, PROGRAM, std::vector{"DISPLAY=" + desktop.display()});
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
        orders_.reset(ends[0]);
        process_.emplace(machine.run([&] {
            become(anna, "anna", desktop.display());
            obey(ends[1], network + ".2");
        }));
        close(ends[1]);
        if (const std::string state = answer(); state != "is in")
            throw std::runtime_error("The viewer doesn't get in: " + state);
    }

    void want(permission_id_t permission, bool on = true) const {
        say("want " + std::to_string(static_cast<uint32_t>(permission)) + (on ? " 1" : " 0"));
    }
    void press(char key) const { say(std::string("press ") + key); } // and holds it
    std::string say(const std::string& order) const {                // and what he answers
        EXPECT_EQ(send(orders_.fd(), order.data(), order.size(), MSG_NOSIGNAL),
                  static_cast<ssize_t>(order.size()));
        return answer();
    }
    // As his window shows it: "active", "allowed", or "".
    std::string state(permission_id_t permission) const {
        return say("state " + std::to_string(static_cast<uint32_t>(permission)));
    }
    bool has_heard(const std::string& text) const {
        return eventually([&] { return say("heard").find(text) != std::string::npos; });
    }
    void kill() { process_->kill(); }

    test_machine_t machine;
    const std::string address;

private:
    static void obey(int orders, const std::string& host) {
        test_frontend_t frontend;
        test_view_t view;
        auto session = frontend.call(view, {.address = host.c_str(), .password = ""});
        std::string answer = view.has_heard("state 4") ? "is in" : view.heard();
        char bytes[1000];
        for (ssize_t size = 0; send(orders, answer.data(), answer.size(), MSG_NOSIGNAL) >= 0 &&
                               (size = read(orders, bytes, sizeof(bytes))) > 0;) {
            std::istringstream words(std::string(bytes, static_cast<size_t>(size)));
            std::string verb;
            words >> verb;
            answer = "yes";
            frontend.on_ui([&] {
                uint32_t permission = 0;
                bool is_on = false;
                char key = 0;
                if (verb == "want" && words >> permission >> is_on) {
                    session->request_permission(permission_id_t{permission}, is_on);
                } else if (verb == "press" && words >> key) {
                    session->input().send_pointer(
                        {.place = {400, 300}, .buttons = peer::pointer_t::left_down});
                    session->input().send_key(key_events(std::string(1, key)).front());
                } else if (verb == "restart") {
                    session->find<remote_restart_t>()->restart(false);
                } else if (verb == "switch") {
                    session->switch_sides();
                } else if (verb == "state" && words >> permission) {
                    const auto state = session->permission_state(permission_id_t{permission});
                    answer = state.is_active() ? "active" : state.is_allowed() ? "allowed" : "forbidden";
                } else if (verb == "heard") {
                    answer = view.heard();
                }
            });
        }
        frontend.end(session);
    }
    std::string answer() const {
        char bytes[10000];
        const ssize_t size = read(orders_.fd(), bytes, sizeof(bytes));
        return {bytes, static_cast<size_t>(std::max<ssize_t>(size, 0))};
    }

    std::optional<used_service_t> service_;
    fd_handle_t orders_;
    std::optional<child_process_t> process_;
};

using backend = machines_test_t;

// A viewer holds it, as soon as the local user has rested for two seconds.
bool hold(const viewer_t& viewer, char key, const host_t& host) {
    return eventually([&] {
        viewer.press(key);
        return host.is_held(key == 'a' ? key_a : key_b);
    });
}

// Two viewers use the same desktop. Whatever the first one loses in the midst of its use ends at once, and he
// hears of it; the other goes on.
TEST_F(backend, takes_back_whatever_is_in_use) {
    const host_t host;
    const test_desktop_t own_desktop;
    viewer_t first(host, "10.0.0", own_desktop), second(host, "10.0.1", own_desktop);
    for (const permission_id_t permission :
         {block_input, privacy_feature, lock_desk, permission_id_t::restart})
        host.set(second.address, permission, false);
    EXPECT_TRUE(hold(second, 'b', host));

    const struct {
        permission_id_t permission;
        callable_t<void()> use;
        callable_t<bool()> is_used;
    } cases[] = {
        {input, [&] { EXPECT_TRUE(hold(first, 'a', host)); }, [&] { return host.is_held(key_a); }},
        {block_input, [&] { first.want(block_input); }, [&] { return !host.has_keyboard(); }},
        {privacy_feature,
         [&] { first.want(privacy_feature); },
         [&] { return host.is_dark() && !host.has_keyboard(); }},
        {lock_desk, [&] { first.want(lock_desk); }, [&] { return first.state(lock_desk) == "active"; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(static_cast<uint32_t>(c.permission));
        c.use();
        EXPECT_TRUE(eventually([&] { return c.is_used() && first.state(c.permission) == "active"; }));
        host.set(first.address, c.permission, false);
        EXPECT_TRUE(eventually([&] { return !c.is_used() && first.state(c.permission) == "forbidden"; }));
        EXPECT_TRUE(eventually([&] { return host.is_free(); }));
        EXPECT_TRUE(host.is_held(key_b));
        host.set(first.address, c.permission, true);
        EXPECT_TRUE(eventually([&] { return first.state(c.permission) != "forbidden"; }));
    }
    second.say("restart");
    EXPECT_TRUE(second.has_heard("notice kl.dlg.closed.restart_disallowed.title"))
        << second.say("heard"); // not allowed

    // Who is gone leaves nothing behind, and the other one goes on.
    EXPECT_TRUE(hold(first, 'a', host));
    first.want(block_input);
    first.want(privacy_feature);
    EXPECT_TRUE(eventually([&] { return host.is_dark() && !host.has_keyboard(); }));
    host.set(second.address, lock_desk, true);
    EXPECT_TRUE(eventually([&] { return second.state(lock_desk) != "forbidden"; }));
    second.want(lock_desk);
    EXPECT_TRUE(eventually([&] { return second.state(lock_desk) == "active"; }));
    host.order(second.address, "end");
    EXPECT_TRUE(second.has_heard("state 6 tramix_user_close")) << second.say("heard");
    EXPECT_TRUE(eventually([&] { return !host.is_held(key_b); }));
    EXPECT_TRUE(host.is_dark() && host.is_held(key_a));
    EXPECT_FALSE(host.is_locked()) << "the screen that the other one uses";
    first.kill();
    EXPECT_TRUE(eventually([&] { return host.is_free() && !host.is_held(key_a) && host.is_locked(); }));
    EXPECT_TRUE(eventually([&] { return !host.has_backend(); })) << host.notes();
}

TEST_F(backend, gives_the_desktop_back_when_it_is_killed) {
    const host_t host;
    const test_desktop_t own_desktop;
    viewer_t viewer(host, "10.0.0", own_desktop);
    EXPECT_TRUE(hold(viewer, 'a', host));
    viewer.want(block_input);
    viewer.want(privacy_feature);
    ASSERT_TRUE(eventually([&] { return host.is_dark() && !host.has_keyboard(); })) << host.notes();
    host.machine.output("pkill -KILL -f -- '[-]-backend'");
    viewer.kill();
    EXPECT_TRUE(eventually([&] { return host.is_free() && !host.has_backend(); })) << host.notes();
    EXPECT_TRUE(eventually([&] { return !host.is_held(key_a); }));
}

// While it hangs, neither the viewer nor the local user can do anything about it.
TEST_F(backend, gives_the_desktop_back_when_it_hangs) {
    const host_t host;
    const test_desktop_t own_desktop;
    viewer_t viewer(host, "10.0.0", own_desktop);
    const auto take_all_and_hang = [&] {
        EXPECT_TRUE(hold(viewer, 'a', host));
        viewer.want(block_input);
        viewer.want(privacy_feature);
        EXPECT_TRUE(eventually([&] { return host.is_dark() && !host.has_keyboard(); })) << host.notes();
        host.machine.output("pkill -STOP -f -- '[-]-backend'");
    };
    take_all_and_hang();
    EXPECT_TRUE(eventually([&] { // another one does as he wants
        viewer.want(block_input, false);
        viewer.want(privacy_feature, false);
        return host.is_free();
    })) << host.notes();
    EXPECT_TRUE(eventually([&] { return !host.is_held(key_a); }));

    take_all_and_hang();
    viewer.say("switch");
    EXPECT_TRUE(eventually([&] { return host.is_free() && !host.has_backend(); })) << host.notes();
}

// As on a busy computer: the tool that keeps the screen saver away has a shell start it.
TEST_F(backend, is_left_alone_while_a_program_starts_slowly) {
    const host_t host("/tmp/slow:" + std::string(std::getenv("PATH")));
    host.machine.output("mkdir /tmp/slow; cd /tmp/slow; printf '#!/bin/sh\nsleep 20; exec /bin/sh \"$@\"\n' "
                        ">sh; chmod 755 . sh");
    const test_desktop_t own_desktop;
    const viewer_t viewer(host, "10.0.0", own_desktop);
    viewer.want(block_input);
    ASSERT_TRUE(eventually([&] { return !host.has_keyboard(); })) << host.notes();
    const auto running = [&] { return host.machine.output("pgrep -o -f -- '[-]-backend'"); };
    const std::string before = running();
    sleep_ms(13000); // one that hangs is killed by then
    EXPECT_EQ(running(), before);
}

TEST_F(backend, is_replaced_when_it_dies_before_its_first_word) {
    const host_t host;
    const test_desktop_t own_desktop;
    const child_process_t killer = host.machine.start(
        {.arguments = {"sh", "-c", "until pkill -KILL -f -- '[-]-backend'; do :; done; touch /tmp/killed"}});
    const viewer_t viewer(host, "10.0.0", own_desktop);
    EXPECT_TRUE(eventually([&] { return access(host.machine.file("/tmp/killed").c_str(), F_OK) == 0; }));
}

// Now the user of the host is the viewer, and works at his own desktop.
TEST_F(backend, gives_the_desktop_back_when_the_sides_are_switched) {
    const host_t host;
    const test_desktop_t own_desktop;
    viewer_t viewer(host, "10.0.0", own_desktop);
    EXPECT_TRUE(hold(viewer, 'a', host));
    viewer.want(privacy_feature);
    ASSERT_TRUE(eventually([&] { return host.is_dark() && !host.has_keyboard(); })) << host.notes();
    viewer.say("switch");
    EXPECT_TRUE(viewer.has_heard("close")) << viewer.say("heard");
    EXPECT_TRUE(eventually([&] { return host.is_free() && !host.is_held(key_a); }));
    EXPECT_TRUE(eventually([&] { return viewer.machine.output("pgrep -f -- '[-]-backend'") != ""; }));
}

// He would fill the screen with windows, each a process, which stay until their user closes them.
TEST_F(backend, opens_few_windows_for_who_switches_the_sides_again_and_again) {
    const host_t host;
    const test_desktop_t own_desktop;
    const auto windows = [&] {
        return std::atoi(host.machine.output("pgrep -c -f -- '[-]-accept'").c_str());
    };
    for (int i = 0; i < 6; ++i) {
        viewer_t viewer(host, "10.0." + std::to_string(i), own_desktop);
        viewer.say("switch");
        EXPECT_TRUE(viewer.has_heard(i < 3 ? "close" : "state 6")) << viewer.say("heard");
        viewer.kill();
        EXPECT_TRUE(eventually([&] { return windows() == std::min(i + 1, 3); })) << windows();
    }
    host.machine.output("pkill -f -- '[-]-accept'"); // the user closes them
    ASSERT_TRUE(eventually([&] { return windows() == 0; }));
    viewer_t viewer(host, "10.0.7", own_desktop);
    viewer.say("switch");
    EXPECT_TRUE(viewer.has_heard("close")) << viewer.say("heard");
}

// It runs as root, but what a user has granted reaches no further than he does: polkit is asked about him.
TEST_F(backend, restarts_the_computer_only_for_a_user_who_may) {
    const test_desktop_t desktop, own_desktop;
    const test_machine_t host;
    host.connect_screen(desktop);
    host.output("mkfifo -m 666 /tmp/orders; mkdir -p /etc/kelvane; "
                "echo kl.security.interactive_access=0 >/etc/kelvane/system.conf");
    const child_process_t login_manager = host.run([&] {
        run_login_manager(desktop.display(), anna, "user", "@a(ssss) []", [](const test_bus_t& bus) {
            bus.call({"org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.DBus.Mock"},
                     "AddMethod",
                     "('org.freedesktop.login1.Manager', 'Reboot', 'b', '', \"open('/tmp/restarts', 'w')\")");
            constexpr char path[] = "/org/freedesktop/PolicyKit1/Authority",
                           interface[] = "org.freedesktop.PolicyKit1.Authority";
            static const test_service_t polkit(
                bus, "org.freedesktop.PolicyKit1", path, {"org.freedesktop.PolicyKit1", path, interface});
            polkit.add_method(
                path,
                interface,
                "CheckAuthorization",
                "(sa{sv})sa{ss}us",
                "(bba{ss})",
                "import os; ret = (os.path.exists('/tmp/may') and args[0][1]['uid'] == 1001 and "
                "args[1] == 'org.freedesktop.login1.reboot', False, {})");
        });
    });
    std::string bus;
    ASSERT_TRUE(eventually([&] { return (bus = read_file(host.file("/tmp/bus"))) != ""; }));
    const child_process_t program =
        host.start({.arguments = {"sleep", "1000"},
                    .environment = {"DISPLAY=" + desktop.display(), "XDG_SEAT=seat0", "XDG_SESSION_ID=1"},
                    .user_id = anna});
    const child_process_t service = host.start(
        {.arguments = {HOST_PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus}});
    ASSERT_TRUE(eventually([&] { return host.output("kelvane --get-id") == "0"; }));

    const viewer_t viewer(host, "10.0.0", own_desktop);
    const auto restarts = [&] { return access(host.file("/tmp/restarts").c_str(), F_OK) == 0; };
    viewer.say("restart");
    EXPECT_TRUE(viewer.has_heard("notice kl.dlg.closed.restart_")) << viewer.say("heard");
    EXPECT_FALSE(restarts());
    host.output("touch /tmp/may");
    viewer.say("restart");
    EXPECT_TRUE(eventually(restarts)) << viewer.say("heard");
}

// Calls as often as it can, never says a word, and hangs up late.
void call_in_vain(const char* host) {
    fiber::run_in_fiber([&] {
        vorlix::test_node_t stranger;
        std::deque<vorlix::connection_ptr_t> calls;
        for (uint32_t count = 0;; ++count) {
            calls.push_back(vorlix::call(stranger.node, vorlix::endpoint_t(host)));
            (void)vorlix::wait_for_connection(*calls.back());
            if (count == 300)
                write_file("/tmp/calls", "");
            if (calls.size() > 300)
                calls.pop_front();
        }
    });
}

TEST_F(backend, has_room_for_a_viewer_whoever_else_calls) {
    const host_t host;
    const test_desktop_t own_desktop;
    const test_machine_t stranger;
    test_machine_t::join(stranger, "10.0.1.1", host.machine, "10.0.1.2");
    const child_process_t caller = stranger.run([] { call_in_vain("10.0.1.2:7070"); });
    ASSERT_TRUE(eventually([&] { return access(stranger.file("/tmp/calls").c_str(), F_OK) == 0; }));
    const viewer_t viewer(host, "10.0.0", own_desktop);
}

} // namespace
} // namespace app
