#include "desktop/process_table.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>

#include <thread>

#include "base/system/user.h"
#include "base/test_desktop.h"

namespace app {
namespace {

child_process_t sleeper(uint32_t user, std::vector<std::string> environment) {
    for (const char* name : {"DISPLAY=", "XAUTHORITY=", "XDG_SEAT=", "XDG_SESSION_ID="}) {
        if (std::ranges::none_of(environment, [&](const std::string& own) { return own.starts_with(name); }))
            environment.emplace_back(name);
    }
    child_process_t process = start_program(
        {.arguments = {"sleep", "1000"}, .environment = std::move(environment), .user_id = user});
    // Its name is there before the kernel has set the two others.
    const std::string files = "/proc/" + std::to_string(process.pid());
    EXPECT_TRUE(eventually([&] {
        return read_file(files + "/cmdline").starts_with("sleep") && !read_file(files + "/environ").empty();
    }));
    return process;
}

class processes : public testing::Test {
protected:
    void SetUp() override {
        if (getuid() != 0)
            GTEST_SKIP() << "only root can be several users";
    }
};

TEST_F(processes, tell_the_display_of_their_session) {
    const uint32_t anna = own_users, ben = own_users + 1;
    std::vector<child_process_t> all;
    const auto add = [&](uint32_t user, const char* session, const char* display, const char* authority) {
        all.push_back(sleeper(user,
                              {std::string("XDG_SEAT=") + (*session ? "seat0" : ""),
                               std::string("XDG_SESSION_ID=") + session,
                               std::string("DISPLAY=") + display,
                               std::string("XAUTHORITY=") + authority,
                               std::string("OF=") + authority}));
    };
    add(anna, "1", ":1", "/anna/1");
    add(anna, "1", ":1", "/anna/1");
    add(anna, "1", "", "");
    add(anna, "1", ":12", "/anna/nested");
    add(anna, "2", ":2", "/anna/2");
    add(anna, "", ":3", "/anna/3");
    add(ben, "1", ":4", "/ben/4");
    add(ben, "3", ":5", "/ben/5");

    const std::jthread others([](const std::stop_token& end) { // which come and go meanwhile
        while (!end.stop_requested())
            child_process_t([] { return 0; }).wait();
    });
    struct case_t {
        login_session_t session;
        const char *display, *authority;
    };
    for (const case_t& tried : {
             case_t{{1, anna, "", "seat0", "1"}, ":1", "/anna/1"}, // that of most programs
             {{1, anna, ":12", "seat0", "1"}, ":12", "/anna/nested"},
             {{1, anna, ":99", "seat0", "1"}, ":1", "/anna/1"},
             {{1, anna, "", "seat0", "2"}, ":2", "/anna/2"},
             {{1, anna, ":3"}, ":3", "/anna/3"}, // this login manager tells no seats
             {{1, ben, ":4", "seat0", "1"}, ":4", "/ben/4"},
             {{1, ben, "", "seat0", "3"}, ":5", "/ben/5"},
             {{1, ben, ":6", "seat0", "7"}, ":6", ""}, // nothing runs there yet
             {{1, ben, "", "seat0", "7"}, "", ""},
         }) {
        for (int i = 0; i < 20; ++i) {
            environment_t found = login_session_environment(tried.session);
            ASSERT_EQ(found["DISPLAY"], tried.display)
                << tried.session.user_id << " " << tried.session.id.c_str();
            ASSERT_EQ(found["XAUTHORITY"], tried.authority);
            ASSERT_EQ(found["OF"], tried.authority);
        }
    }
}

TEST_F(processes, tell_whether_a_console_has_an_x_server) {
    const login_session_t console{1, own_users, "", "seat0", "1", false};
    const auto server = [&](const char* session, std::vector<std::string> environment) {
        environment.insert(environment.end(), {"XDG_SEAT=seat0", std::string("XDG_SESSION_ID=") + session});
        const child_process_t program = sleeper(own_users, std::move(environment));
        return login_session_server(console);
    };
    EXPECT_EQ(server("1", {"XDG_SESSION_TYPE=tty"}), display_server_t::none);
    EXPECT_EQ(server("1", {"XDG_SESSION_TYPE=tty", "DISPLAY=:0"}), display_server_t::x11);
    EXPECT_EQ(server("2", {"XDG_SESSION_TYPE=tty", "DISPLAY=:0"}), display_server_t::none);
    EXPECT_EQ(server("1", {"XDG_SESSION_TYPE=tty", "DISPLAY=:0", "WAYLAND_DISPLAY=wayland-0"}),
              display_server_t::other);
    EXPECT_EQ(server("1", {"XDG_SESSION_TYPE=wayland", "DISPLAY=:0"}), display_server_t::other);
}

TEST_F(processes, leave_the_authority_to_the_file_in_the_users_home) {
    child_process_t apart([] { // with a home of its own
        const auto user = find_user(5);
        if (!user || unshare(CLONE_NEWNS) != 0 ||
            mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
            mount("none", user->home.c_str(), "tmpfs", 0, nullptr) != 0)
            return 1;
        const login_session_t session{1, user->user_id, ":1", "seat0", "no such session"};
        if (login_session_environment(session).contains("XAUTHORITY"))
            return 2;
        write_file(user->home + "/.Xauthority", "");
        return login_session_environment(session)["XAUTHORITY"] == user->home + "/.Xauthority" ? 0 : 3;
    });
    EXPECT_EQ(apart.wait(), 0);
}

// The folder of a process that has taken root's rights is root's. It must not be taken for one of root's own.
TEST_F(processes, belong_to_who_started_them) {
    const child_process_t raised([] {
        if (setresuid(own_users, 0, 0) != 0)
            return 1;
        prctl(PR_SET_NAME, ") 1 2 (\n"); // no name may shift the fields
        pause();
        return 0;
    });
    struct stat about {};
    const std::string folder = "/proc/" + std::to_string(raised.pid());
    ASSERT_TRUE(eventually([&] { return read_file(folder + "/comm").starts_with(")"); }));
    ASSERT_EQ(stat(folder.c_str(), &about), 0);
    EXPECT_EQ(about.st_uid, 0u);

    const auto found = find_process(raised.pid());
    ASSERT_TRUE(found);
    EXPECT_EQ(found->user_id, own_users);
    const auto self = find_process(getpid());
    EXPECT_GE(found->start_time, self->start_time);
    EXPECT_LT(found->start_time, self->start_time + 120 * sysconf(_SC_CLK_TCK));
    EXPECT_EQ(found->program, self->program);
    EXPECT_EQ(list_processes(own_users).size(), 1u);
}

TEST(process_table, tells_program_command_line_and_environment) {
    const child_process_t process = sleeper(getuid(), {"EMPTY=", "EQUAL==1="});
    const auto found = find_process(process.pid());
    ASSERT_TRUE(found);
    EXPECT_TRUE(found->program.ends_with("/sleep") || found->program.ends_with("/coreutils"));
    EXPECT_EQ(found->command_line, "sleep 1000");
    environment_t environment = process_environment(process.pid(), getuid());
    EXPECT_TRUE(environment.contains("EMPTY"));
    EXPECT_EQ(environment["EQUAL"], "=1=");
    EXPECT_FALSE(find_process(2)) << "a kernel thread";
    EXPECT_FALSE(find_process(INT32_MAX));
    EXPECT_TRUE(process_environment(process.pid(), getuid() + 1).empty()) << "somebody else's";
    EXPECT_TRUE(process_environment(INT32_MAX, getuid()).empty());
}

} // namespace
} // namespace app
