#include "base/processes/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <thread>
#include <vector>

#include "base/files/file_system.h"
#include "base/files/test_support.h"
#include "base/processes/environment.h"
#include "base/processes/file_limit.h"
#include "base/threads/waitable.h"

namespace base {
namespace {

int exit_status(const process_handle_t& process) {
    int status = 0;
    EXPECT_EQ(waitpid(process.pid, &status, 0), process.pid);
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// What the shell script prints.
std::string output_of(const string_t& script, program_t program = {}) {
    const scratch_dir_t directory;
    chmod(directory.path().c_str(), 0777);
    program.arguments = {"/bin/sh", "-c", "(" + script + ") > " + (directory / "out")};
    const process_handle_t process = process_start(program);
    EXPECT_TRUE(process.is_set());
    EXPECT_EQ(exit_status(process), 0);
    return read_file(directory / "out");
}

TEST(process, is_alive_until_its_end) {
    EXPECT_TRUE(process_handle_t{getpid()}.is_alive());
    EXPECT_TRUE(process_handle_t{1}.is_alive()); // also another user's
    EXPECT_FALSE(process_handle_t().is_alive());
    EXPECT_FALSE(process_handle_t().terminate());
    EXPECT_FALSE(process_handle_t{-1}.is_alive()); // the system takes it for all processes

    const process_handle_t process = process_start({.arguments = {"sleep", "100"}});
    EXPECT_TRUE(process.is_alive());
    EXPECT_TRUE(process.terminate());
    EXPECT_EQ(exit_status(process), 128 + SIGTERM);
    EXPECT_FALSE(process.is_alive());
}

TEST(process, never_begins_when_the_parent_with_which_it_ends_has_gone) {
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    const fd_handle_t output(ends[0]);
    const pid_t parent = fork();
    if (parent == 0) {
        pthread_atfork(nullptr, nullptr, [] {
            const pid_t killed = getppid();
            kill(killed, SIGKILL);
            while (getppid() == killed)
                usleep(1000);
        });
        process_start({.arguments = {"echo", "here"}, .output = ends[1], .ends_with_parent = true});
        _exit(1);
    }
    close(ends[1]);
    EXPECT_EQ(exit_status({parent}), 128 + SIGKILL);
    char first = 0;
    EXPECT_EQ(read(output.fd(), &first, 1), 0) << "it has written something";
}

TEST(process, knows_where_its_program_is) {
    const exe_location_t location = exe_location();
    const std::filesystem::path program = std::filesystem::canonical("/proc/self/exe");
    EXPECT_EQ(location.path, program.c_str());
    EXPECT_EQ(location.directory, program.parent_path().c_str());
    EXPECT_EQ(location.file, program.filename().c_str());
}

// The test runs itself as a program whose file is replaced meanwhile.
TEST(process, knows_where_its_program_is_after_an_update) {
    if (const char* const program = std::getenv("REPLACED_PROGRAM")) {
        unlink(program);
        write_file(program, "");
        chmod(program, 0755);
        EXPECT_EQ(exe_location().path, program);
        return;
    }
    const scratch_dir_t directory;
    const string_t program = directory / "program";
    std::filesystem::copy_file("/proc/self/exe", program.c_str());
    setenv("REPLACED_PROGRAM", program.c_str(), 1);
    const process_handle_t process = process_start(
        {.arguments = {program, "--gtest_filter=process.knows_where_its_program_is_after_an_update"}});
    unsetenv("REPLACED_PROGRAM");
    ASSERT_TRUE(process.is_set());
    EXPECT_EQ(exit_status(process), 0);
}

TEST(process, finds_programs_by_path) {
    const scratch_dir_t directory;
    make_dirs_recursive(directory / "a/tool"); // a directory is no program
    make_dir(directory / "b");
    write_file(directory / "b/tool", "");
    write_file(directory / "a/text", "");
    chmod((directory / "b/tool").c_str(), 0755);
    const string_t old = std::getenv("PATH");
    setenv("PATH", ("::" + (directory / "a") + ":" + (directory / "b")).c_str(), 1);
    EXPECT_EQ(find_program("tool"), directory / "b/tool");
    EXPECT_EQ(find_program("text"), "");
    EXPECT_EQ(find_program(directory / "b/tool"), directory / "b/tool");
    EXPECT_EQ(find_program(directory / "a/tool"), "");
    setenv("PATH", old.c_str(), 1);
}

TEST(process, reports_a_program_that_does_not_start) {
    const scratch_dir_t directory;
    write_file(directory / "broken", "#!/no/such/interpreter\n");
    chmod((directory / "broken").c_str(), 0755);
    for (const string_t& program : {string_t("no_such_program"), directory / "broken"})
        EXPECT_FALSE(process_start({.arguments = {program}}).is_set()) << program.c_str();
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1); // and leaves no dead child behind
}

TEST(process, gets_only_what_it_should) {
    const fd_handle_t leaked(open("/dev/null", O_RDONLY)); // without O_CLOEXEC, as some libraries do
    EXPECT_EQ(output_of("ls /proc/$$/fd"), "0\n1\n2\n");

    setenv("INHERITED", "yes", 1);
    EXPECT_EQ(output_of("echo $INHERITED $OWN"), "yes\n");
    program_t program;
    program.environment = {"OWN=a b"};
    EXPECT_EQ(output_of("echo $INHERITED $OWN", program), "a b\n");

    // "SIGPIPE is ignored and SIGTERM blocked" holds for this process only.
    signal(SIGPIPE, SIG_IGN);
    sigset_t blocked, before;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &blocked, &before);
    EXPECT_EQ(output_of("grep -E 'Sig(Blk|Ign)' /proc/$$/status"),
              "SigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\n");
    sigset_t after;
    pthread_sigmask(SIG_SETMASK, &before, &after);
    EXPECT_EQ(sigismember(&after, SIGTERM), 1);
    signal(SIGPIPE, SIG_DFL);
}

TEST(process, does_not_pass_on_what_is_its_own) {
    const child_process_t child([] {
        unsetenv("OWN");
        setenv("CHANGED", "before", 1);
        set_own_variable("OWN", "a");
        set_own_variable("CHANGED", "after");
        set_own_variable("OWN", "b");
        const bool is_right =
            std::string(std::getenv("OWN")) == "b" && std::string(std::getenv("CHANGED")) == "after";
        return is_right && output_of("echo $OWN $CHANGED") == "before\n" ? 0 : 1;
    });
    EXPECT_EQ(exit_status({child.pid()}), 0);
}

TEST(process, may_lead_a_session_of_its_own) {
    const string_t is_leader = "test $$ = $(cut -d' ' -f6 /proc/$$/stat) && echo yes || echo no";
    EXPECT_EQ(output_of(is_leader), "no\n");
    program_t program;
    program.is_new_session = true;
    EXPECT_EQ(output_of(is_leader, program), "yes\n");
}

TEST(process, may_run_as_another_user) {
    const auto nobody = find_user(65534);
    program_t program;
    program.user = find_user(getuid());
    EXPECT_EQ(output_of("id -u", program), std::to_string(getuid()) + "\n");
    if (getuid() != 0 || !nobody)
        GTEST_SKIP() << "only root can become another user";
    program.user = nobody;
    EXPECT_EQ(output_of("id -u; id -g; id -G", program),
              "65534\n" + std::to_string(nobody->group_id) + "\n" + std::to_string(nobody->group_id) + "\n");
    EXPECT_EQ(output_of("readlink /proc/$$/fd/0 /proc/$$/fd/1 /proc/$$/fd/2", program),
              "/dev/null\n/dev/null\n/dev/null\n")
        << "root's terminal";
}

TEST(process, keeps_its_file_mask_to_itself) {
    const child_process_t child([] {
        umask(027);
        take_own_file_mask();
        const scratch_dir_t directory;
        const string_t made = directory / "made"; // as a library makes a folder for a user
        struct stat state = {};
        const bool is_right = output_of("umask") == "0027\n" && mkdir(made.c_str(), 0777) == 0 &&
                              stat(made.c_str(), &state) == 0;
        return is_right && (state.st_mode & 0777) == 0755 ? 0 : 1;
    });
    EXPECT_EQ(exit_status({child.pid()}), 0);
}

TEST(process, keeps_its_many_files_to_itself) {
    const child_process_t child([] {
        constexpr rlimit given{512, 4096};
        setrlimit(RLIMIT_NOFILE, &given);
        raise_file_limit();
        rlimit own{};
        const bool is_right =
            getrlimit(RLIMIT_NOFILE, &own) == 0 && own.rlim_cur == 4096 && output_of("ulimit -n") == "512\n";
        process_replace({.arguments = {"/bin/sh", "-c", is_right ? "test `ulimit -n` = 512" : "false"}});
        return 1;
    });
    EXPECT_EQ(exit_status({child.pid()}), 0);
}

// The new process must not need a lock that some other thread held when it was made.
TEST(process, starts_while_other_threads_allocate_and_log) {
    std::atomic<bool> is_done = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            while (!is_done)
                setenv("BUSY", std::string(100, 'x').c_str(), 1); // takes the allocator's and its own lock
        });
    }
    for (int i = 0; i < 20; ++i) {
        const process_handle_t process = process_start({.arguments = {"/bin/true"}});
        ASSERT_TRUE(process.is_set());
        ASSERT_EQ(exit_status(process), 0);
    }
    is_done = true;
    for (auto& thread : threads)
        thread.join();
}

} // namespace
} // namespace base
