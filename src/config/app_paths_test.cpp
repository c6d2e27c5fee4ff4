#include "config/app_paths.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "base/errors/exception.h"
#include "base/files/directories.h"
#include "base/files/file_system.h"
#include "base/files/test_support.h"
#include "base/processes/login_session.h"
#include "base/system/user.h"
#include "config/user_picture.h"

namespace base {
namespace {

constexpr process_mode_t frontend{6};

uint32_t mode_of(const string_t& path) {
    struct stat found;
    return stat(path.c_str(), &found) == 0 ? found.st_mode & 07777 : 0;
}

// The installation of one user, whose home is a directory of the test's own.
class local_paths : public testing::Test {
protected:
    local_paths() {
        setenv("HOME", home.path().c_str(), 1);
        const uint32_t without_account = 4000000000; // so HOME counts
        login_session_set(login_session_t{1, without_account});
    }
    ~local_paths() override { login_session_set(own_login_session()); }

    const scratch_dir_t home;
};

TEST_F(local_paths, follow_the_desktops_folders) {
    for (const char* name : {"Downloads", "Anna's Videos", "Desktop", ".config"})
        make_dir(home / name);
    write_file(home / ".config/user-dirs.dirs",
               "#XDG_DOWNLOAD_DIR=\"/tmp\"\n"
               "XDG_DOWNLOAD_DIR=\"$HOME/Downloads\"\n"
               "XDG_VIDEOS_DIR=\"$HOME/Anna's Videos\"\n"
               "XDG_PICTURES_DIR=\"$HOME/missing\"\n"
               "XDG_DOCUMENTS_DIR=\"$HOME/$(touch${IFS}$HOME/run)\"\n");
    ASSERT_TRUE(app_paths_init(frontend, false));
    EXPECT_EQ(download_path(""), home / "Downloads");
    EXPECT_EQ(videos_path(""), home / "Anna's Videos");
    EXPECT_EQ(user_folder_file_path(""), home / "Desktop");
    EXPECT_EQ(pictures_path(""), home / "Desktop");
    EXPECT_EQ(documents_path(""), home / ".kelvane");
    EXPECT_FALSE(path_exists(home / "run"));
}

TEST_F(local_paths, are_made_where_they_are_missing) {
    ASSERT_TRUE(app_paths_init(frontend, false));
    const string_t own = home / ".kelvane";
    EXPECT_EQ(user_config_path(""), own);
    EXPECT_EQ(system_config_path(""), own);
    EXPECT_EQ(user_folder_file_path(""), home.path());
    EXPECT_EQ(pictures_path(""), home.path());
    EXPECT_EQ(download_path(""), own + "/incoming");
    EXPECT_EQ(mode_of(own + "/incoming"), 0700u);
    EXPECT_EQ(mode_of(own + "/service.conf"), 0600u);
    EXPECT_EQ(mode_of(own + "/system.conf"), 0644u);
    EXPECT_EQ(mode_of(own + "/connection_trace.txt"), 0644u);
}

TEST_F(local_paths, keep_old_secrets_from_others) {
    make_dir(home / ".kelvane");
    write_file(home / ".kelvane/service.conf", "kl.vorlix.pkey=secret\n");
    write_file(home / "elsewhere", "");
    chmod((home / ".kelvane/service.conf").c_str(), 0644);
    chmod((home / "elsewhere").c_str(), 0600);
    symlink("../elsewhere", (home / ".kelvane/system.conf").c_str());
    ASSERT_TRUE(app_paths_init(frontend, false));
    EXPECT_EQ(read_file(home / ".kelvane/service.conf"), "kl.vorlix.pkey=secret\n");
    EXPECT_EQ(mode_of(home / ".kelvane/service.conf"), 0600u);
    EXPECT_EQ(mode_of(home / "elsewhere"), 0600u);
}

TEST_F(local_paths, need_no_trace_of_connections) {
    make_dir(home / ".kelvane");
    ASSERT_EQ(symlink("/gone/trace.txt", (home / ".kelvane/connection_trace.txt").c_str()), 0);
    EXPECT_TRUE(app_paths_init(frontend, false));
}

// A whole computer with its users, which is a directory of the test's own.
class system_paths : public testing::Test {
protected:
    enum : uint32_t { root = 0, anna = 1001, ben = 1002, eve = 1003 };

    void SetUp() override {
        if (geteuid() != 0)
            GTEST_SKIP() << "Only root can change the root directory and make files of several users.";
        for (const char* name :
             {"etc", "home/anna", "home/ben", "home/eve", "tmp", "var/lib/AccountsService/users", "var/log"})
            std::filesystem::create_directories((computer / name).c_str());
        write_file(computer / "etc/passwd",
                   "root:x:0:0::/root:/bin/sh\n"
                   "anna:x:1001:1001::/home/anna:/bin/sh\n"
                   "ben:x:1002:1002::/home/ben:/bin/sh\n"
                   "eve:x:1003:1003::/home/eve:/bin/sh\n");
        write_file(computer / "etc/group", "sudo:x:27:anna\nadmin:x:28:ben\nusers:x:100:eve\n");
        ASSERT_EQ(chmod(computer.path().c_str(), 0755), 0);
        give("home/anna", anna);
        give("home/ben", ben);
        give("home/eve", eve);
    }

    void give(const char* path, uint32_t user) {
        ASSERT_EQ(lchown((computer / path).c_str(), user, user), 0);
    }

    void add_file(const std::string& path, uint32_t user, const char* text) {
        std::filesystem::create_directories(
            std::filesystem::path((computer / path.c_str()).c_str()).parent_path());
        write_file(computer / path.c_str(), text);
        give(path.c_str(), user);
    }
    void add_old_config(const std::string& name, uint32_t user) {
        for (const char* file : {"service", "system"})
            add_file(
                "home/" + name + "/.kelvane/" + file + ".conf", user, (name + "=" + file + "\n").c_str());
        give(("home/" + name + "/.kelvane").c_str(), user);
    }

    // In a process of this user that can't leave the computer, while somebody else sits at its screen.
    int run(uint32_t user, uint32_t at_screen, const std::function<bool()>& call) {
        return child_process_t([&] {
                   login_session_set(login_session_t{1, at_screen});
                   umask(0);
                   const bool is_there = chroot(computer.path().c_str()) == 0 && chdir("/") == 0 &&
                                         setgid(user) == 0 && setuid(user) == 0;
                   return is_there && call() ? 0 : 1;
               })
            .wait();
    }
    int start_service(uint32_t at_screen) {
        return run(root, at_screen, [] { return app_paths_init(process_mode_t::service, true); });
    }
    std::string config(const char* name) { return read_file(computer / "etc/kelvane" + "/" + name); }

    const scratch_dir_t computer;
};

TEST_F(system_paths, take_over_the_settings_of_one_user) {
    const auto replace = [&](const char* path, const std::function<void(const char*)>& make) {
        const string_t whole = computer / path;
        ASSERT_EQ(file_remove(whole), io_ok);
        make(whole.c_str());
    };
    const auto remove_annas = [&] { std::filesystem::remove_all((computer / "home/anna/.kelvane").c_str()); };
    const char* const annas_secrets = "home/anna/.kelvane/service.conf";
    const char* const annas = "anna=service\n";
    const struct {
        const char* case_name;
        uint32_t at_screen;
        std::function<void()> prepare;
        const char* taken;
    } cases[] = {
        {"the one at the screen", anna, [&] { add_old_config("ben", ben); }, annas},
        {"the only one", root, [] {}, annas},
        {"none of several", root, [&] { add_old_config("ben", ben); }, ""},
        {"a link",
         anna,
         [&] { replace(annas_secrets, [](const char* path) { symlink("/etc/secret", path); }); },
         ""},
        {"another user's file",
         anna,
         [&] {
             replace(annas_secrets, [&](const char* path) { link((computer / "etc/secret").c_str(), path); });
         },
         ""},
        {"a pipe", anna, [&] { replace(annas_secrets, [](const char* path) { mkfifo(path, 0666); }); }, ""},
        {"a directory of links to another user's files",
         ben,
         [&] {
             std::filesystem::remove_all((computer / "home/ben/.kelvane").c_str());
             symlink("/home/anna/.kelvane", (computer / "home/ben/.kelvane").c_str());
         },
         annas},
        // Eve can't become root, and would like to.
        {"Eve at the screen", eve, [&] { add_old_config("eve", eve); }, annas},
        {"Eve alone",
         eve,
         [&] {
             remove_annas();
             add_old_config("eve", eve);
         },
         ""},
        {"Eve's folder in the home of one who can",
         anna,
         [&] {
             remove_annas();
             add_old_config("anna", eve);
         },
         ""},
        {"a folder in which Eve can exchange files",
         anna,
         [&] { chmod((computer / "home/anna/.kelvane").c_str(), 0777); },
         ""},
        {"a file that Eve can write", anna, [&] { chmod((computer / annas_secrets).c_str(), 0666); }, ""},
        {"Eve's home, given to Anna's name by a link",
         eve,
         [&] {
             remove_annas();
             add_old_config("eve", eve);
             symlink("/home/eve/.kelvane", (computer / "home/anna/.kelvane").c_str());
         },
         ""},
        {"Eve's home, whose file system says that it is Anna's",
         root,
         [&] {
             remove_annas();
             add_old_config("eve", anna);
             give("home/eve", anna);
         },
         ""},
        {"what root runs and whom it trusts",
         anna,
         [&] {
             add_file(annas_secrets,
                      anna,
                      "\xEF\xBB\xBFkl.vorlix.update_key=eve's\n"
                      " kl.vorlix.update_key = eve's\nkl.security.update_channel=eve's\n"
                      "kl.vorlix.ca_certs=eve's\nkl.session.tcp_tunneling.script.1.script=eve's\n"
                      "kl.vorlix.svr_ciphers=aNULL\nkl.vxcl.cached_config=eve's\n"
                      " \xEF\xBB\xBFkl.vorlix.update_key=eve's\n"
                      "anna=service\n");
         },
         annas},
        {"not the first start", anna, [&] { make_dir(computer / "etc/kelvane"); }, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.case_name);
        for (const char* path :
             {"etc/kelvane", "home/anna/.kelvane", "home/ben/.kelvane", "home/eve/.kelvane"})
            std::filesystem::remove_all((computer / path).c_str());
        add_file("etc/secret", root, "root=secret");
        add_old_config("anna", anna);
        give("home/eve", eve);
        c.prepare();
        EXPECT_EQ(start_service(c.at_screen), 0);
        EXPECT_EQ(config("service.conf"), c.taken);
        EXPECT_EQ(config("system.conf"), *c.taken ? "anna=system\n" : "");
        EXPECT_EQ(mode_of(computer / "etc/kelvane/service.conf"), 0600u);
        EXPECT_EQ(mode_of(computer / "etc/kelvane/system.conf"), 0644u);
        EXPECT_EQ(mode_of(computer / "etc/kelvane/connection_trace.txt"), 0644u);
    }

    make_dir(computer / "root");
    const auto start_uninstalled = [] {
        return app_paths_init(process_mode_t::service, false) &&
               read_file("/root/.kelvane/service.conf").empty();
    };
    EXPECT_EQ(run(root, anna, start_uninstalled), 0);
}

// The administrator has written them as a user, and moved them.
TEST_F(system_paths, take_the_computers_settings_from_users) {
    for (const char* path : {"etc/kelvane/service.conf", "etc/kelvane/system.conf"})
        add_file(path, anna, "");
    ASSERT_EQ(start_service(anna), 0);
    for (const char* path : {"etc/kelvane/service.conf", "etc/kelvane/system.conf"}) {
        struct stat found;
        ASSERT_EQ(stat((computer / path).c_str(), &found), 0);
        EXPECT_EQ(found.st_uid, root) << path;
    }
}

TEST_F(system_paths, let_every_user_start_without_the_secrets) {
    ASSERT_EQ(start_service(anna), 0);
    const auto start = [](process_mode_t mode) {
        return [mode] { return app_paths_init(mode, true) && system_config_path("") == "/etc/kelvane"; };
    };
    EXPECT_EQ(run(ben, ben, start(frontend)), 0);
    ASSERT_EQ(file_remove(computer / "etc/kelvane/connection_trace.txt"), io_ok); // it had become long
    EXPECT_EQ(run(ben, ben, start(frontend)), 0);
    give("home/ben/.kelvane/user.conf", root); // who has copied it from a backup
    EXPECT_NE(run(ben, ben, start(frontend)), 0);
    EXPECT_EQ(run(ben, ben, start(process_mode_t::backend)), 0);
    give("home/anna", root); // as homes of display managers are
    EXPECT_NE(run(anna, anna, start(frontend)), 0);
    EXPECT_EQ(run(anna, anna, start(process_mode_t::backend)), 0);
}

TEST_F(system_paths, stay_the_users_where_root_comes_first) {
    const auto start = [] { return app_paths_init(frontend, false); };
    EXPECT_EQ(run(root, ben, start), 0);
    EXPECT_EQ(run(ben, ben, start), 0);
    EXPECT_EQ(run(ben,
                  ben,
                  [] {
                      return access("/home/ben/.kelvane/user.conf", W_OK) == 0 &&
                             access("/home/ben/.kelvane/incoming", W_OK) == 0;
                  }),
              0);
}

// The user puts a link to a secret in the place of a file and back, as fast as possible.
TEST_F(system_paths, never_follow_a_link_that_comes_in_between) {
    add_file("etc/secret", root, "root=secret key");
    add_old_config("anna", anna);
    const string_t own = computer / "home/anna/.kelvane/service.conf", other = own + ".other";
    ASSERT_EQ(symlink("/etc/secret", other.c_str()), 0);
    const child_process_t attacker([&] {
        while (renameat2(AT_FDCWD, own.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE) == 0) {
        }
        return 1;
    });
    const auto start_often = [] {
        int taken = 0;
        // The user may stand still for long while the link is there.
        for (int i = 0; i < 200 || (taken == 0 && i < 100000); ++i) {
            std::filesystem::remove_all("/etc/kelvane");
            if (!app_paths_init(process_mode_t::service, true))
                return false;
            const std::string config = read_file("/etc/kelvane/service.conf");
            if (config.starts_with("root"))
                return false;
            taken += config == "anna=service\n";
        }
        return taken > 0;
    };
    EXPECT_EQ(run(root, anna, start_often), 0);
}

TEST_F(system_paths, lead_to_the_trace) {
    const auto trace_is_in = [](process_mode_t mode, const char* directory, given_folders_t given = {}) {
        return [=] {
            trace_dir_init(mode, given);
            return trace_path("") == directory;
        };
    };
    EXPECT_EQ(run(root, anna, trace_is_in(process_mode_t::service, "/var/log")), 0);
    EXPECT_EQ(run(anna, anna, trace_is_in(frontend, "/home/anna/.kelvane")), 0);
    EXPECT_EQ(mode_of(computer / "var/log/kelvane.trace"), 0600u);
    EXPECT_EQ(mode_of(computer / "home/anna/.kelvane/kelvane.trace"), 0600u);

    // Whoever owns a folder would have root's trace in his hands.
    const given_folders_t annas = {.user = "/home/anna/own", .system = "/home/anna/own"};
    EXPECT_EQ(run(anna, anna, trace_is_in(frontend, "/home/anna/own", annas)), 0);
    EXPECT_EQ(run(root, anna, trace_is_in(process_mode_t::service, "/var/log", annas)), 0);
    EXPECT_EQ(run(root, anna, trace_is_in(frontend, "/root/.kelvane", annas)), 0);
}

TEST_F(system_paths, lead_to_the_users_picture) {
    const auto picture_is = [&](const char* path) {
        return run(ben, ben, [=] {
                   setenv("HOME", "/home/ben", 1);
                   try {
                       return find_user_picture() == path;
                   } catch (const file_not_found_exception_t&) {
                       return *path == '\0';
                   }
               }) == 0;
    };
    EXPECT_TRUE(picture_is(""));
    add_file("home/ben/.face.icon", ben, "");
    EXPECT_TRUE(picture_is("/home/ben/.face.icon"));
    add_file("home/ben/.face", ben, "");
    EXPECT_TRUE(picture_is("/home/ben/.face"));
    add_file("var/lib/AccountsService/icons/ben", root, "");
    EXPECT_TRUE(picture_is("/var/lib/AccountsService/icons/ben"));
    add_file("var/lib/AccountsService/users/ben", root, "[User]\nIcon=\n");
    EXPECT_TRUE(picture_is("/home/ben/.face"));
    add_file(
        "var/lib/AccountsService/users/ben", root, "[User]\nIcon= /missing.png \r\nSystemAccount=false\n");
    EXPECT_TRUE(picture_is("/missing.png"));
}

} // namespace
} // namespace base
