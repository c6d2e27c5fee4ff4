#include "desktop/login_manager.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <random>
#include <thread>

#include "base/bytes/xxh32.h"
#include "base/processes/login_session.h"
#include "base/system/clocks.h"
#include "base/threads/test_rest.h"
#include "desktop/test_bus.h"

namespace app {
namespace {

// Ways of being logged in, and whether that is at the screen.
struct kind_t {
    const char* name;
    std::string seat, service, terminal, type, role;
    bool is_remote, is_at_screen;
};
const std::vector<kind_t> kinds{
    {"X11", "seat0", "gdm-password", "", "x11", "user", false, true},
    {"X11 started from a console", "seat0", "login", "/dev/tty2", "x11", "user", false, true},
    {"Wayland", "seat0", "gdm-password", "tty3", "wayland", "user", false, true},
    {"login screen", "seat0", "gdm-launch-environment", "tty1", "x11", "greeter", false, true},
    {"text console", "seat0", "login", "tty4", "tty", "user", false, true},
    {"another seat", "seat1", "lightdm", "", "x11", "user", false, true},
    {"remote shell", "", "sshd", "pts/0", "tty", "user", true, false},
    {"remote desktop", "seat0", "xrdp", "", "x11", "user", true, false},
    {"pseudo-terminal", "seat0", "login", "pts/1", "tty", "user", false, false},
    {"su", "seat0", "su", "tty4", "tty", "user", false, false},
    {"sudo", "seat0", "sudo", "tty4", "tty", "user", false, false},
    {"without a seat", "", "cron", "", "unspecified", "background", false, false},
};

// A computer where people log in and out. Whatever the login manager tells of a session can be told from its
// id, so a mixture of two is found.
class computer_t {
public:
    computer_t(const test_bus_t& bus, bool has_logind) : has_logind_(has_logind) {
        if (has_logind) {
            manager_.emplace(bus, logind.name, logind.path, std::vector<std::string>{"--template", "logind"});
        } else {
            manager_.emplace(
                bus,
                consolekit.name,
                consolekit.path,
                std::vector<std::string>{consolekit.name, consolekit.path, consolekit.interface});
            manager_->add_method(consolekit.path,
                                 consolekit.interface,
                                 "GetSeats",
                                 "",
                                 "ao",
                                 "ret = ['/org/freedesktop/ConsoleKit/Seat1']");
            manager_->add(
                "/org/freedesktop/ConsoleKit/Seat1",
                "org.freedesktop.ConsoleKit.Seat",
                "@a{sv} {}",
                "[('GetSessions', '', 'ao', 'ret = [k for k in objects.keys() if \"/Session\" in k]')]");
        }
    }

    static login_session_t session(int id, const kind_t& kind, bool has_logind) {
        const std::string path = path_of(id, has_logind);
        login_session_t session{xxh32({reinterpret_cast<const uint8_t*>(path.data()), path.size()}, 19),
                                1000u + id,
                                string_format(":%i", id)};
        if (has_logind) {
            session.seat = kind.seat;
            session.id = string_format("%i", id);
            session.user_name = "somebody";
            session.is_x11 = kind.type == "x11";
            session.is_login_screen = kind.role == "greeter";
        }
        return session;
    }

    void begin(int id, const kind_t& kind, bool is_active) {
        const std::string path = path_of(id, has_logind_);
        const std::string number = std::to_string(id);
        const auto text = [](const std::string& value) { return "<'" + value + "'>"; };
        const auto flag = [](bool value) { return value ? "<true>" : "<false>"; };
        if (has_logind_) {
            manager_->add(
                path,
                session_interface(),
                "{'Active': " + std::string(flag(is_active)) + ", 'Remote': " + flag(kind.is_remote) +
                    ", 'User': <(uint32 " + std::to_string(1000 + id) +
                    ", objectpath '/org/freedesktop/login1/user/x')>, 'Name': <'somebody'>, 'Seat': <('" +
                    kind.seat + "', objectpath '/')>, 'Id': " + text(number) + ", 'Service': " +
                    text(kind.service) + ", 'TTY': " + text(kind.terminal) + ", 'Type': " + text(kind.type) +
                    ", 'Class': " + text(kind.role) + ", 'Display': " + text(":" + number) + "}",
                "[('Lock', '', '', '')]");
            manager_->emit(logind.path,
                           logind.interface,
                           "SessionNew",
                           "so",
                           "[<'" + number + "'>, <objectpath '" + path + "'>]");
        } else {
            const std::string property = "ret = self.props[\"" + std::string(session_interface()) + "\"]";
            manager_->add(
                path,
                session_interface(),
                "{'Active': " + std::string(flag(is_active)) + "}",
                "[('IsActive', '', 'b', '" + property +
                    "[\"Active\"]'), ('IsLocal', '', 'b', 'ret = " + (kind.is_remote ? "False" : "True") +
                    "'), ('GetX11Display', '', 's', 'ret = \"" + (kind.type == "x11" ? ":" + number : "") +
                    "\"'), ('GetUnixUser', '', 'u', 'ret = " + std::to_string(1000 + id) +
                    "'), ('Lock', '', '', '')]");
            manager_->emit("/org/freedesktop/ConsoleKit/Seat1",
                           "org.freedesktop.ConsoleKit.Seat",
                           "SessionAdded",
                           "o",
                           "[<objectpath '" + path + "'>]");
        }
        sessions_.push_back({id, &kind, is_active});
    }
    void end(size_t index) {
        const std::string path = path_of(sessions_[index].id, has_logind_);
        manager_->remove(path);
        if (has_logind_)
            manager_->emit(logind.path,
                           logind.interface,
                           "SessionRemoved",
                           "so",
                           "[<'x'>, <objectpath '" + path + "'>]");
        else
            manager_->emit("/org/freedesktop/ConsoleKit/Seat1",
                           "org.freedesktop.ConsoleKit.Seat",
                           "SessionRemoved",
                           "o",
                           "[<objectpath '" + path + "'>]");
        sessions_.erase(sessions_.begin() + index);
    }
    void change(size_t index) {
        person_t& person = sessions_[index];
        person.is_active = !person.is_active;
        const char* const value = person.is_active ? "true" : "false";
        const std::string path = path_of(person.id, has_logind_);
        manager_->update(path, session_interface(), "{'Active': <" + std::string(value) + ">}");
        if (!has_logind_)
            manager_->emit(path, session_interface(), "ActiveChanged", "b", "[<" + std::string(value) + ">]");
    }
    size_t count() const { return sessions_.size(); }
    int pid() const { return manager_->pid(); }
    const test_service_t& manager() const { return *manager_; }

    std::optional<login_session_t> at_screen() const {
        std::optional<login_session_t> found;
        for (const person_t& person : sessions_) {
            if (!person.is_active)
                continue;
            if (has_logind_ && person.kind->is_at_screen)
                found = session(person.id, *person.kind, true);
            else if (!has_logind_ && !found && !person.kind->is_remote && person.kind->type == "x11")
                found = session(person.id, *person.kind, false);
        }
        return found;
    }
    static std::string path_of(int id, bool has_logind) {
        return (has_logind ? "/org/freedesktop/login1/session/_" : "/org/freedesktop/ConsoleKit/Session") +
               std::to_string(id);
    }

private:
    struct person_t {
        int id;
        const kind_t* kind;
        bool is_active;
    };
    const char* session_interface() const {
        return has_logind_ ? "org.freedesktop.login1.Session" : "org.freedesktop.ConsoleKit.Session";
    }

    const bool has_logind_;
    std::optional<test_service_t> manager_;
    std::vector<person_t> sessions_;
};

std::string told(const std::optional<login_session_t>& session) {
    return session ? string_format("%u %u %S %S %S",
                                   session->number,
                                   session->user_id,
                                   session->display,
                                   session->seat,
                                   session->id)
                         .c_str()
                   : "nobody";
}

TEST(login_manager, chooses_who_is_at_the_screen) {
    const test_bus_t bus;
    computer_t computer(bus, true);
    bus_thread_t thread;
    follow_login_sessions(thread);
    EXPECT_TRUE(eventually(has_login_manager));
    EXPECT_EQ(active_login_session(), std::nullopt);
    int id = 1;
    for (const kind_t& kind : kinds) {
        computer.begin(id++, kind, true);
        EXPECT_TRUE(eventually([&] { return active_login_session() == computer.at_screen(); }))
            << kind.name << ": " << told(active_login_session());
    }
    EXPECT_EQ(active_login_session()->id, "6");
}

class random_logins : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, random_logins, testing::Bool(),
                         [](const auto& tested) { return tested.param ? "logind" : "ConsoleKit"; });

TEST_P(random_logins, are_followed_and_never_mixed) {
    const char* const wanted = std::getenv("KELVANE_SOAK"); // the number of changes
    const int steps = wanted ? std::atoi(wanted) : 150;
    const test_bus_t bus;
    computer_t computer(bus, GetParam());
    bus_thread_t thread;
    follow_login_sessions(thread);

    std::atomic<bool> is_over = false;
    std::atomic<int> mixed = 0;
    std::thread reader([&] {
        while (!is_over) {
            const auto seen = active_login_session();
            const int id = seen ? seen->user_id - 1000 : 0;
            if (seen && std::ranges::none_of(kinds, [&](const kind_t& kind) {
                    return *seen == computer_t::session(id, kind, GetParam());
                }))
                ++mixed;
            sleep_ms(1);
        }
    });
    std::mt19937 random(7);
    uint64_t longest_ms = 0;
    for (int step = 0; step < steps && !HasFailure(); ++step) {
        const uint32_t choice = random() % 4;
        if (computer.count() == 0 || (choice == 0 && computer.count() < 12))
            computer.begin(step + 1, kinds[random() % kinds.size()], random() % 2);
        else if (choice == 1)
            computer.end(random() % computer.count());
        else
            computer.change(random() % computer.count());
        if (random() % 4 == 0) // the next change comes in the midst of this one
            continue;
        const uint64_t changed = monotonic_ms();
        EXPECT_TRUE(eventually([&] { return active_login_session() == computer.at_screen(); }))
            << "step " << step << ": " << told(active_login_session()) << ", not "
            << told(computer.at_screen());
        longest_ms = std::max(longest_ms, monotonic_ms() - changed);
    }
    is_over = true;
    reader.join();
    EXPECT_EQ(mixed, 0);
    RecordProperty("longest_ms", std::to_string(longest_ms));
}

// While it has no answer, who asks gets the last one at once.
TEST(login_manager, may_be_stopped_killed_and_started_again) {
    const test_bus_t bus;
    std::optional<computer_t> computer(std::in_place, bus, true);
    computer->begin(1, kinds[0], true);
    bus_thread_t thread;
    follow_login_sessions(thread);
    const auto first = computer->at_screen();
    ASSERT_TRUE(eventually([&] { return active_login_session() == first; }));

    std::atomic<bool> is_over = false;
    std::atomic<uint64_t> longest_ms = 0;
    std::thread reader([&] {
        while (!is_over) {
            const uint64_t asked = monotonic_ms();
            active_login_session();
            longest_ms = std::max<uint64_t>(longest_ms, monotonic_ms() - asked);
            sleep_ms(1);
        }
    });

    kill(computer->pid(), SIGSTOP);
    bus.call({"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"},
             "RequestName",
             "('org.freedesktop.ConsoleKit', uint32 0)"); // makes it ask
    sleep_ms(100);
    EXPECT_EQ(active_login_session(), first);
    kill(computer->pid(), SIGCONT);
    computer->begin(2, kinds[2], true);
    EXPECT_TRUE(eventually([&] { return active_login_session() == computer->at_screen(); }));

    const auto second = computer->at_screen();
    computer.reset();
    EXPECT_TRUE(eventually([&] { return !has_login_manager(); }));
    EXPECT_EQ(active_login_session(), second);
    computer.emplace(bus, true);
    EXPECT_TRUE(eventually([&] { return has_login_manager() && !active_login_session(); }));
    computer->begin(3, kinds[0], true);
    EXPECT_TRUE(eventually([&] { return active_login_session() == computer->at_screen(); }));
    is_over = true;
    reader.join();
    EXPECT_LT(longest_ms, 1000u);
}

TEST(login_manager, is_found_again_on_a_new_bus) {
    test_bus_t bus;
    std::optional<computer_t> computer(std::in_place, bus, true);
    bus_thread_t thread;
    follow_login_sessions(thread);
    bus.stop();
    computer.reset();
    EXPECT_TRUE(eventually([&] { return !has_login_manager(); }));
    bus.start();
    computer.emplace(bus, true);
    computer->begin(1, kinds[0], true);
    EXPECT_TRUE(eventually([&] { return active_login_session() == computer->at_screen(); }));
}

TEST(login_manager, is_found_when_a_bus_comes_and_costs_nothing_until_then) {
    const test_bus_t bus;
    computer_t computer(bus, true);
    computer.begin(1, kinds[0], true);
    const scratch_dir_t folder;
    const std::string missing = (folder / "run/dbus").c_str();
    setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + missing + "/bus").c_str(), 1);
    bus_thread_t thread;
    follow_login_sessions(thread);
    EXPECT_FALSE(has_login_manager());

    EXPECT_TRUE(comes_to_rest(1000));
    std::filesystem::create_directory((folder / "run").c_str());
    std::filesystem::create_directory_symlink(bus.path(""), missing);
    const uint64_t came_ms = monotonic_ms();
    EXPECT_TRUE(eventually([&] { return active_login_session() == computer.at_screen(); }));
    RecordProperty("found_after_ms", std::to_string(monotonic_ms() - came_ms));
}

TEST(login_manager, is_replaced_by_the_own_user_where_there_is_none) {
    const test_bus_t bus;
    setenv("DISPLAY", ":77", 1);
    {
        bus_thread_t thread;
        follow_login_sessions(thread);
        EXPECT_TRUE(eventually([&] { return active_login_session() == own_login_session(); }));
        EXPECT_EQ(active_login_session()->display, ":77");
        EXPECT_FALSE(has_login_manager());
    }
    setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", 1);
    bus_thread_t thread;
    follow_login_sessions(thread);
    EXPECT_EQ(active_login_session(), own_login_session());
}

// An unknown user would be root here.
TEST(login_manager, means_nobody_until_it_answers) {
    const test_bus_t bus;
    computer_t computer(bus, true);
    computer.begin(1, kinds[0], true);
    for (const int silent : {computer.pid(), bus.pid()}) {
        kill(silent, SIGSTOP);
        bus_thread_t thread;
        follow_login_sessions(thread);
        EXPECT_EQ(active_login_session(), std::nullopt);
        kill(silent, SIGCONT);
        EXPECT_TRUE(eventually([&] { return active_login_session() == computer.at_screen(); }));
    }
}

TEST(login_manager, restarts_the_computer_where_that_is_allowed) {
    struct case_t {
        const char* answer;
        bool is_logind, is_allowed;
    };
    const test_bus_t bus;
    for (const case_t& tried : {case_t{"Yes", true, true},
                                {"challenge", true, true},
                                {"na", true, false},
                                {"yes", false, true},
                                {"challenge", false, false}}) {
        SCOPED_TRACE(tried.answer);
        const computer_t computer(bus, tried.is_logind);
        const bus_object_t& manager = tried.is_logind ? logind : consolekit;
        const std::string mark = bus.path("restarted");
        std::filesystem::remove(mark);
        computer.manager().add_method(manager.path,
                                      manager.interface,
                                      "CanReboot",
                                      "",
                                      "s",
                                      string_format("ret = '%s'", tried.answer).c_str());
        computer.manager().add_method(
            manager.path, manager.interface, "Reboot", "b", "", "open('" + mark + "', 'w')");
        bus_thread_t thread;
        const auto report = std::make_shared<std::promise<bool>>();
        restart_computer(thread, [report](bool will_restart) { report->set_value(will_restart); });
        EXPECT_EQ(report->get_future().get(), tried.is_allowed);
        EXPECT_EQ(std::filesystem::exists(mark), tried.is_allowed);
        follow_login_sessions(thread);
        EXPECT_TRUE(eventually([&] { return can_restart_computer() == tried.is_allowed; }));
    }
    bus_thread_t thread;
    const auto report = std::make_shared<std::promise<bool>>();
    restart_computer(thread, [report](bool will_restart) { report->set_value(will_restart); });
    EXPECT_FALSE(report->get_future().get());
}

TEST(login_manager, restarts_a_computer_that_is_busy) {
    const test_bus_t bus;
    const computer_t computer(bus, true);
    const std::string asked = bus.path("asked"), again = bus.path("again");
    computer.manager().add_method(logind.path,
                                  logind.interface,
                                  "CanReboot",
                                  "",
                                  "s",
                                  "import os, time; is_late = not os.path.exists('" + asked + "'); open('" +
                                      asked + "' if is_late else '" + again +
                                      "', 'w'); is_late and time.sleep(4.5); ret = 'yes'");
    computer.manager().add_method(logind.path, logind.interface, "Reboot", "b", "", "");
    bus_thread_t thread;
    const auto report = std::make_shared<std::promise<bool>>();
    restart_computer(thread, [report](bool will_restart) { report->set_value(will_restart); });
    EXPECT_TRUE(report->get_future().get());
    std::filesystem::remove(asked);
    follow_login_sessions(thread);
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(again) && can_restart_computer(); }));
}

} // namespace
} // namespace app
