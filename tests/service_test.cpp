#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <optional>
#include <set>
#include <sstream>
#include <string>

#include "base/threads/waitable.h"
#include "net/test_network.h"

// The service is there when somebody needs it, and goes unseen. The windows are those of test_program.cpp.
namespace {

using base::child_process_t;
using vorlix::test_machine_t;

class service : public testing::Test {
protected:
    void SetUp() override {
        if (getuid() != 0)
            GTEST_SKIP() << "needs root";
        machine_.emplace();
    }
    const test_machine_t& machine() const { return *machine_; }

    // Opens windows at the same moment, and closes them. The lines that they print.
    std::multiset<std::string> open_windows(int count, uint32_t user, const std::string& options = "") const {
        std::istringstream output(machine().output("for i in $(seq " + std::to_string(count) +
                                                       "); do test_program " + options +
                                                       " </dev/null & done; wait",
                                                   user));
        std::multiset<std::string> found;
        for (std::string line; std::getline(output, line);)
            found.insert(line);
        return found;
    }
    std::string open_window(uint32_t user, const std::string& options = "") const {
        const auto said = open_windows(1, user, options);
        return said.size() == 1 ? *said.begin() : "no service";
    }
    // Each may have a twin for a moment, its child, when it starts a program or ends.
    int services() const {
        return std::stoi(machine().output("ps -eo pid,ppid,args | awk '/[-]-local-service/ { all[$1] = $2 } "
                                          "END { for (i in all) count += !(all[i] in all); print +count }'"));
    }

private:
    std::optional<test_machine_t> machine_;
};

TEST_F(service, is_one_for_all_who_start_at_once) {
    const auto said = open_windows(20, test_machine_t::anna);
    EXPECT_EQ(said.size(), 20u);
    EXPECT_EQ(std::set(said.begin(), said.end()).size(), 1u);
    const child_process_t window = machine().start(
        {.arguments = {"sh", "-c", "sleep 1000 | test_program >/dev/null"}, .user_id = test_machine_t::anna});
    EXPECT_TRUE(base::eventually([&] { return services() == 1; })); // those that came too late have ended
}

TEST_F(service, starts_anew_wherever_its_first_start_was_cut_off) {
    for (int ms = 0; ms < 1000; ms += 230) {
        const std::string folder = "/tmp/" + std::to_string(ms);
        {
            child_process_t first =
                machine().start({.arguments = {TEST_PROGRAM, "--local-service", "--user-path", folder},
                                 .user_id = test_machine_t::anna});
            usleep(ms * 1000);
            first.kill();
        }
        const auto said = open_windows(3, test_machine_t::anna, "--user-path " + folder);
        EXPECT_EQ(said.size(), 3u) << ms;
        EXPECT_EQ(std::set(said.begin(), said.end()).size(), 1u)
            << ms << ": " << testing::PrintToString(said);
    }
}

// Also behind a program that ignores how others end: what it starts does so, too.
TEST_F(service, is_given_up_at_once_where_it_can_not_start) {
    EXPECT_EQ(machine().output("timeout 40 env --ignore-signal=CHLD test_program --user-path /proc/none "
                               "</dev/null 2>/dev/null; printf $?",
                               test_machine_t::anna),
              "1");
}

TEST_F(service, belongs_to_its_installation) {
    const test_machine_t other;
    const std::set<std::string> all = {
        open_window(test_machine_t::anna),
        open_window(test_machine_t::ben),
        open_window(test_machine_t::anna, "--user-path /home/anna/second"),
        other.output("test_program </dev/null", test_machine_t::anna),
    };
    EXPECT_EQ(all.size(), 4u);
    EXPECT_FALSE(all.contains("no service"));
    EXPECT_LE(services(), 3); // without a window they end after ten seconds

    // From now on, the computer has one for all.
    const child_process_t common = machine().start({.arguments = {TEST_PROGRAM, "--service"}});
    EXPECT_TRUE(base::eventually(
        [&] { return open_window(test_machine_t::ben) == open_window(test_machine_t::anna); }));
}

// Whoever starts it by systemctl asks it something in the next line of the same script.
TEST_F(service, tells_systemd_when_it_answers) {
    const std::string path = machine().file("/run/notify");
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    path.copy(address.sun_path, sizeof(address.sun_path) - 1);
    const base::fd_handle_t systemd(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(bind(systemd.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
    const child_process_t common =
        machine().start({.arguments = {PROGRAM, "--service"}, .environment = {"NOTIFY_SOCKET=/run/notify"}});
    char message[16] = {};
    EXPECT_GT(recv(systemd.fd(), message, sizeof(message) - 1, 0), 0);
    EXPECT_STREQ(message, "READY=1");
    EXPECT_EQ(machine().output("echo secret | kelvane --set-password"), "");
}

// The one before has lost its power while it was online, and the disk is slow.
TEST_F(service, tells_its_own_state_from_the_start) {
    const std::vector<std::string> command = {PROGRAM, "--service"};
    {
        const child_process_t killed = machine().start({.arguments = command});
        ASSERT_TRUE(base::eventually([&] { return machine().output("kelvane --get-id") == "0"; }));
    }
    machine().output("echo kl.vorlix.relay.state=2 >>/etc/kelvane/system.conf");
    const child_process_t slow =
        machine().start({.arguments = {"flock", "/etc/kelvane/system.conf.lock", "sleep", "3"}});
    const child_process_t common = machine().start({.arguments = command});
    std::string state;
    EXPECT_TRUE(base::eventually([&] {
        state = machine().output("kelvane --get-status");
        return state != "SERVICE_NOT_RUNNING";
    }));
    EXPECT_EQ(state, "offline");
}

TEST_F(service, passes_on_changed_settings) {
    const child_process_t common = machine().start({.arguments = {PROGRAM, "--service"}});
    ASSERT_TRUE(base::eventually([&] { return machine().output("kelvane --get-id") == "0"; }));
    const auto watch = [&](uint32_t user, const std::string& file) {
        return machine().start(
            {.arguments = {"sh", "-c", "sleep 1000 | test_program >" + file}, .user_id = user});
    };
    const auto has = [&](const char* file, const char* text) {
        return base::read_file(machine().file(file)).find(text) != std::string::npos;
    };
    const child_process_t annas = watch(test_machine_t::anna, "/tmp/anna"),
                          bens = watch(test_machine_t::ben, "/tmp/ben");
    ASSERT_TRUE(base::eventually([&] { return has("/tmp/anna", " 7070\n") && has("/tmp/ben", " 7070\n"); }));
    // While no service could be told: who may change this file tells when he finds one.
    machine().output(
        "echo kl.ui.comment_session=7 >>/etc/kelvane/system.conf; kelvane --set-password </dev/null");
    EXPECT_TRUE(base::eventually([&] { return has("/tmp/anna", "\n7\n"); }));
    machine().output("printf A | test_program", test_machine_t::anna);
    EXPECT_TRUE(base::eventually([&] { return has("/tmp/anna", "\n65\n"); }));
    machine().output("printf B | test_program", test_machine_t::ben);
    EXPECT_TRUE(base::eventually([&] { return has("/tmp/ben", "\n66\n"); }));
    EXPECT_FALSE(has("/tmp/ben", "\n65") || has("/tmp/anna", "\n66"));
}

TEST_F(service, answers_to_scripts) {
    const auto answer = [&](const std::string& command) {
        return machine().output(command + " 2>/tmp/errors; printf ' %s' $?; head -c 30 /tmp/errors");
    };
    const std::string refusal = "The password isn't set: ";
    const struct {
        std::string command;
        std::string answer;
    } without_service[] =
        {
            {"kelvane --get-id", "SERVICE_NOT_RUNNING 50"},
            {"kelvane --get-status", "SERVICE_NOT_RUNNING 50"},
            {"kelvane --finish-update", " 1Updating requires administrato"},
            {"kelvane --remove-password", " 1--remove-password did nothing:"},
            {"kelvane --settings:alias", " 1--settings:alias did nothing: "},
            {"kelvane --tray --settings", " 1Conflicting program modes spec"},
            {"echo secret | kelvane --set-password",
             "Setting the password requires administrator privileges and an installed service. 0 / 0 1"},
            {"kelvane --set-password a b",
             "Failed to set password! --set-password allows 1 or 0 parameters, which is the profile to "
             "remove or default. 55"},
        },
      with_service[] = {
          {"kelvane --get-id", "0 0"},
          {"kelvane --get-alias", " 0"},
          {"kelvane --get-status", "offline 0"},
          {"kelvane --get-status >/dev/full", " 1"},
          {"kelvane --set-password </dev/null", " 45" + refusal + "there "},
          {"echo '  ' | kelvane --set-password", " 54" + refusal + "it is "},
          {"echo secret | kelvane --set-password Support", " 52" + refusal + "there "},
          {"(sleep 0.3; printf ' secr'; sleep 0.3; printf et) | kelvane --set-password", " 0"},
          {"echo secret | kelvane --set-password", " 51" + refusal + "a prof"},
          {"echo secret | kelvane --set-password ''", " 51" + refusal + "a prof"},
          {"echo secret | kelvane --set-password _unattended_access", " 51" + refusal + "a prof"},
          {"echo other | kelvane --set-password _unattended_access", " 0"},
      };
    for (const auto& [command, expected] : without_service)
        EXPECT_EQ(answer(command), expected) << command;
    const child_process_t common = machine().start({.arguments = {PROGRAM, "--service"}});
    ASSERT_TRUE(base::eventually([&] { return machine().output("kelvane --get-id") == "0"; }));
    for (const auto& [command, expected] : with_service)
        EXPECT_EQ(answer(command), expected) << command;
    // It must not take its own log for the password.
    EXPECT_EQ(machine().output("kelvane --set-password <&- 2>/dev/null; printf $?"), "45");
    constexpr uint32_t homeless = 4001; // such as a monitor's
    EXPECT_EQ(machine().output("HOME=/nonexistent kelvane --get-status", homeless), "offline");
    // As in a unit of systemd's with ProtectHome=.
    EXPECT_EQ(machine().output("rm -r /root/.kelvane; unshare -m sh -c 'mount -o remount,bind,ro /root && "
                               "echo third | kelvane --set-password' 2>/dev/null; printf $?"),
              "0");
}

// Root's service starts them as the user at the screen, with that desktop's environment.
TEST_F(service, has_one_backend_for_each_screen) {
    const child_process_t desktop = machine().start({.arguments = {"sleep", "1000"},
                                                     .environment = {"DISPLAY=:5", "XAUTHORITY=/x"},
                                                     .user_id = test_machine_t::anna});
    machine().output("cp '" TEST_PROGRAM "' /tmp/program");
    const child_process_t program =
        machine().start({.arguments = {"/tmp/program", "--service", "--user-path", "/tmp/own"},
                         .environment = {"TRY_BACKENDS=1"}});
    const auto notes = [&](const char* name) { return base::read_file(machine().file(name)); };
    ASSERT_TRUE(base::eventually([&] { return !notes("/tmp/backends").empty(); }));
    machine().output("rm /tmp/program; cp /bin/false /tmp/program"); // an update
    ASSERT_TRUE(base::eventually([&] { return !notes("/tmp/sessions").empty(); }));
    EXPECT_EQ(notes("/tmp/sessions"), "a new backend\n");
    EXPECT_EQ(notes("/tmp/backends"), "1001 /home/anna :5 /x\n1001 /home/anna :5 /x\n");
    EXPECT_TRUE(base::eventually([&] { return notes("/tmp/unblocked") == "1001 7 9 /tmp/own\n"; }))
        << notes("/tmp/unblocked");
}

// Everything that could hold it up at once: settings change, programs start, D-Bus is silent, and a user
// locks whatever she can open.
TEST_F(service, never_waits_for_anybody) {
    const child_process_t bus = machine().start({.arguments = {"python3", "-c", R"(
import os, socket, time
os.makedirs("/run/dbus")
bus = socket.socket(socket.AF_UNIX)
bus.bind("/run/dbus/system_bus_socket")
bus.listen(100)
time.sleep(1000))"}});
    const child_process_t locker = machine().start({.arguments = {"python3", "-c", R"(
import fcntl, os
held = {}
while True:
    for top in "/etc/kelvane", "/run", "/tmp", "/var/log", "/root":
        for folder, _, files in os.walk(top):
            for path in (os.path.join(folder, name) for name in files):
                try:
                    number = os.stat(path).st_ino
                    if number not in held:
                        held[number] = open(path)
                        fcntl.flock(held[number], fcntl.LOCK_EX | fcntl.LOCK_NB)
                except OSError:
                    pass)"},
                                                    .user_id = test_machine_t::anna});
    ASSERT_TRUE(base::eventually(
        [&] { return std::filesystem::exists(machine().file("/run/dbus/system_bus_socket")); }));
    child_process_t busy = machine().start(
        {.arguments = {TEST_PROGRAM, "--service"}, .environment = {"KEEP_BUSY=/tmp/notes", "DISPLAY=:0"}});
    ASSERT_TRUE(base::eventually([&] { return machine().output("kelvane --get-status") == "offline"; }));
    const child_process_t typist = machine().start(
        {.arguments = {"sh", "-c", "yes | test_program >/dev/null"}, .user_id = test_machine_t::anna});
    EXPECT_EQ(open_windows(10, test_machine_t::ben).size(), 10u);

    const auto asked = std::chrono::steady_clock::now();
    kill(busy.pid(), SIGTERM);
    EXPECT_EQ(busy.wait(), 0);
    const std::chrono::duration<double> ending = std::chrono::steady_clock::now() - asked;
    std::istringstream notes(base::read_file(machine().file("/tmp/notes")));
    uint32_t fiber_delay_ms = 0, thread_delay_ms = 0;
    std::string last_setting;
    ASSERT_TRUE(notes >> fiber_delay_ms >> thread_delay_ms >> last_setting);
    EXPECT_LT(fiber_delay_ms, thread_delay_ms + 1500); // a wait for the bus takes 2000
    EXPECT_LT(ending.count(), 10);                     // usually it takes less than one
    EXPECT_NE(base::read_file(machine().file("/etc/kelvane/system.conf"))
                  .find("kl.ui.debug=" + last_setting + "\n"),
              std::string::npos);
    RecordProperty("fiber_ms", static_cast<int>(fiber_delay_ms));
    RecordProperty("thread_ms", static_cast<int>(thread_delay_ms));
    RecordProperty("ending_ms", static_cast<int>(ending.count() * 1000));
}

} // namespace
