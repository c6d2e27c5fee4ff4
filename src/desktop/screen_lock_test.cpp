#include "desktop/screen_lock.h"

#include <gtest/gtest.h>

#include <future>

#include "base/system/clocks.h"
#include "desktop/bus_thread.h"
#include "desktop/desktop_kind.h"
#include "desktop/test_bus.h"

namespace app {
namespace {

TEST(desktop_kind, is_told_by_the_environment) {
    struct case_t {
        const char *desktop, *session;
        desktop_kind_t kind;
    };
    for (const case_t& tried : {case_t{"MATE", "", desktop_kind_t::mate},
                                {"X-Cinnamon", "", desktop_kind_t::cinnamon},
                                {"KDE", "", desktop_kind_t::kde},
                                {"Unity:Unity7:ubuntu", "", desktop_kind_t::unity},
                                {"ubuntu:GNOME", "", desktop_kind_t::gnome},
                                {"GNOME", "this-is-deprecated", desktop_kind_t::gnome_deprecated},
                                {"", "this-is-deprecated", desktop_kind_t::other}}) {
        setenv("XDG_CURRENT_DESKTOP", tried.desktop, 1);
        setenv("GNOME_DESKTOP_SESSION_ID", tried.session, 1);
        EXPECT_EQ(detect_desktop_environment(), tried.kind) << tried.desktop;
    }
}

bool lock(bus_thread_t& bus) {
    const auto report = std::make_shared<std::promise<bool>>();
    lock_screen(bus, [report](bool is_locked) { report->set_value(is_locked); });
    return report->get_future().get();
}

// What a screen saver does is Python.
#define HANGS "import time; time.sleep(60)"
#define REFUSES "raise Exception()"
struct saver_t {
    const char* what;
    const char *desktop, *name;
    const char *get_active, *simulate, *lock;
    bool is_locked; // what is reported
    bool is_asked;  // whether it was told to lock the screen

    friend void PrintTo(const saver_t& saver, std::ostream* out) { *out << saver.what; }
};
const saver_t savers[] = {
    {"mate_locks", "MATE", "mate", "ret = False", "", "", true, true},
    {"mate_is_locked", "MATE", "mate", "ret = True", "", "", true, false},
    {"mate_shows_pictures",
     "MATE",
     "mate",
     "ret = not hasattr(self, 'moved')",
     "self.moved = 1",
     "",
     true,
     true},
    {"mate_refuses", "MATE", "mate", "ret = False", "", REFUSES, false, true},
    {"mate_locks_slowly", "MATE", "mate", "ret = False", "", HANGS, true, true},
    {"mate_hangs", "MATE", "mate", HANGS, "", "", false, false},
    {"cinnamon_locks", "X-Cinnamon", "cinnamon", "ret = False", REFUSES, "", true, true},
    {"cinnamon_hangs", "X-Cinnamon", "cinnamon", "ret = False", "", HANGS, false, true},
    {"gnome_locks", "ubuntu:GNOME", "gnome", "ret = True", "", "", true, true},
    {"gnome_refuses", "GNOME", "gnome", "ret = True", "", REFUSES, false, true},
    {"gnome_dies", "GNOME", "gnome", "ret = True", "", "import os; os._exit(1)", false, true},
    {"kde_locks", "KDE", "freedesktop", "ret = False", "", "", true, true},
    {"kde_refuses", "KDE", "freedesktop", "ret = False", "", REFUSES, false, true},
};
class screen_savers : public testing::TestWithParam<saver_t> {};
INSTANTIATE_TEST_SUITE_P(, screen_savers, testing::ValuesIn(savers),
                         [](const auto& tested) { return tested.param.what; });

TEST_P(screen_savers, are_reported_truly) {
    const saver_t& tried = GetParam();
    const test_bus_t bus;
    const std::string name = "org." + std::string(tried.name) + ".ScreenSaver";
    const std::string path = "/org/" + std::string(tried.name) + "/ScreenSaver";
    const test_service_t saver(bus, name, path, {name, path, name});
    const std::string mark = bus.path("asked");
    saver.add_method(path, name, "GetActive", "", "b", tried.get_active);
    saver.add_method(path, name, "SimulateUserActivity", "", "", tried.simulate);
    saver.add_method(path,
                     name,
                     "Lock",
                     tried.name == std::string("cinnamon") ? "s" : "",
                     "",
                     "open('" + mark + "', 'w'); " + tried.lock);
    setenv("XDG_CURRENT_DESKTOP", tried.desktop, 1);
    bus_thread_t thread;
    EXPECT_EQ(lock(thread), tried.is_locked);
    EXPECT_EQ(std::filesystem::exists(mark), tried.is_asked);
}

TEST(screen_saver, is_held_by_the_desktop) {
    const test_bus_t bus;
    const std::string name = "org.freedesktop.ScreenSaver", path = "/org/freedesktop/ScreenSaver";
    const test_service_t saver(bus, name, path, {name, path, name});
    const std::string mark = bus.path("answered");
    saver.add_method(
        path, name, "Inhibit", "ss", "u", "import time; time.sleep(2.5); open('" + mark + "', 'w'); ret = 7");
    const auto connections = [&] { // it is held for as long as the asker has his
        const std::string names =
            bus.call({"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"}, "ListNames");
        int count = 0;
        for (size_t at = 0; (at = names.find("':1.", at)) != names.npos; ++at)
            ++count;
        return count;
    };
    const int before = connections();
    bus_thread_t thread;
    const callable_t<void()> let_go = hold_screen_saver(thread);
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(mark); }));
    EXPECT_EQ(connections(), before + 1);
    let_go();
    EXPECT_TRUE(eventually([&] { return connections() == before; }));
}

// Who logs in from afar is seen from the first moment on.
TEST(screen_saver, is_held_as_soon_as_the_desktop_has_one) {
    const test_bus_t bus;
    bus_thread_t thread;
    const callable_t<void()> let_go = hold_screen_saver(thread);
    sleep_ms(500);
    const std::string name = "org.freedesktop.ScreenSaver", path = "/org/freedesktop/ScreenSaver";
    const test_service_t saver(bus, name, path, {name, path, name});
    const std::string mark = bus.path("asked");
    saver.add_method(path, name, "Inhibit", "ss", "u", "open('" + mark + "', 'w'); ret = 7");
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(mark); }));
    let_go();
}

TEST(screen_lock, is_left_to_the_login_manager_where_the_screen_saver_is_missing) {
    const test_bus_t bus;
    bus_thread_t thread;
    setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
    EXPECT_FALSE(lock(thread));

    const test_service_t manager(
        bus, "org.freedesktop.login1", "/org/freedesktop/login1", {"--template", "logind"});
    EXPECT_FALSE(lock(thread)) << "nobody is there";
    const std::string mark = bus.path("asked");
    manager.add("/org/freedesktop/login1/session/_1",
                "org.freedesktop.login1.Session",
                "{'Active': <true>, 'Remote': <false>, 'User': <(uint32 7, objectpath '/')>, 'Name': <'n'>, "
                "'Seat': <('seat0', objectpath '/')>, 'Service': <'gdm'>}",
                "[('Lock', '', '', \"open('" + mark + "', 'w')\")]");
    const stopwatch_t since_asked;
    EXPECT_TRUE(lock(thread));
    EXPECT_TRUE(std::filesystem::exists(mark));
    EXPECT_GE(since_asked.elapsed(), 900'000) << "the desktop's program has still to cover the screen";
}

TEST(screen_lock, comes_also_late_and_from_a_process_that_ends) {
    const test_bus_t bus;
    setenv("XDG_CURRENT_DESKTOP", "", 1);
    const test_service_t manager(
        bus, "org.freedesktop.login1", "/org/freedesktop/login1", {"--template", "logind"});
    const std::string asked = bus.path("asked"), answered = bus.path("answered");
    manager.add("/org/freedesktop/login1/session/_1",
                "org.freedesktop.login1.Session",
                "{'Active': <true>, 'Remote': <false>, 'User': <(uint32 7, objectpath '/')>, 'Name': <'n'>, "
                "'Seat': <('seat0', objectpath '/')>, 'Service': <'gdm'>}",
                "[('Lock', '', '', \"import os, time; is_late = not os.path.exists('" + asked + "'); open('" +
                    asked + "', 'w'); is_late and time.sleep(2.5); open('" + answered + "', 'w')\")]");
    bool is_locked = false;
    {
        bus_thread_t thread;
        lock_screen(thread, [&](bool is) { is_locked = is; });
    }
    EXPECT_TRUE(is_locked);
    EXPECT_TRUE(std::filesystem::exists(answered));
}

TEST(screen_lock, runs_the_command_of_desktops_without_such_a_service) {
    const test_bus_t bus;
    const scratch_dir_t folder;
    setenv("PATH", (folder.path() + ":" + std::getenv("PATH")).c_str(), 1);
    setenv("XDG_CURRENT_DESKTOP", "XFCE", 1);
    bus_thread_t thread;
    EXPECT_FALSE(lock(thread)) << "it isn't installed";
    for (const auto& [command, is_locked] :
         {std::pair("test \"$*\" = -lock", true), {"exit 1", false}, {"exec sleep 60", false}}) {
        const string_t path = folder / "xscreensaver-command";
        write_file(path, string_format("#!/bin/sh\n%s\n", command).c_str());
        chmod(path.c_str(), 0755);
        EXPECT_EQ(lock(thread), is_locked) << command;
    }
    setenv("XDG_CURRENT_DESKTOP", "LXQt", 1);
    write_file(folder / "xscreensaver-command", "#!/bin/sh\n");
    EXPECT_TRUE(lock(thread));
}

} // namespace
} // namespace app
