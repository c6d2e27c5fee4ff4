#include "base/processes/process.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/close_range.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "base/errors/log.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/files/paths.h"
#include "base/processes/environment.h"
#include "base/processes/file_limit.h"
#include "base/text/tokenizer.h"

namespace base {

namespace {

const log_source_t& log() {
    static const log_source_t source("process");
    return source;
}

constexpr mode_t own_mask = 022; // libraries make files and folders that everybody could write
mode_t given_mask = 022;         // by whoever has started this process

std::vector<char*> as_vector(const string_array_t& texts) {
    std::vector<char*> pointers;
    for (const string_t& text : texts)
        pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// What the new process does. Another thread may have held any lock when it was forked, so it only makes
// system calls. Returns where one of them fails.
void become(const char* path, char* const* arguments, char* const* environment, const user_account_t* user,
            const std::vector<gid_t>& groups, const program_t& program, pid_t parent) {
    struct sigaction plain {};
    plain.sa_handler = SIG_DFL;
    for (int signal = 1; signal < NSIG; ++signal)
        sigaction(signal, &plain, nullptr);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);

    if (program.is_new_session)
        setsid();
    if (program.ends_with_parent && (prctl(PR_SET_PDEATHSIG, SIGKILL) != 0 || getppid() != parent))
        return; // it has ended before it could be watched
    if (user) {
        const int nowhere = open("/dev/null", O_RDWR);
        for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
            if (dup2(nowhere, standard) < 0)
                return;
        }
    }
    if (user && (setgroups(groups.size(), groups.data()) != 0 || setgid(user->group_id) != 0 ||
                 setuid(user->user_id) != 0))
        return;
    if (program.output >= 0 && dup2(program.output, STDOUT_FILENO) < 0)
        return;
    if (close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC) != 0)
        return;
    execve(path, arguments, environment);
}

} // namespace

// The number may come from another process. To the system, 0 and less mean many processes, or all.
bool process_handle_t::is_alive() const {
    return pid > 0 && (kill(pid, 0) == 0 || errno == EPERM);
}

bool process_handle_t::terminate() const {
    return pid > 0 && kill(pid, SIGTERM) == 0;
}

exe_location_t exe_location() {
    constexpr char_view_t is_gone = " (deleted)"; // the kernel's mark
    std::error_code error;
    std::string target = std::filesystem::read_symlink("/proc/self/exe", error).string();
    if (target.ends_with(is_gone))
        target.resize(target.size() - is_gone.size());
    const string_t path = target;
    if (access(path.c_str(), R_OK | X_OK) != 0)
        log_write_l4(log(), "%S is this program and can't be started again (%i)", path, errno);
    const string_t file = path_file_name(path);
    return {view_without_last(path.view(), file.length() + 1), file, path};
}

string_t find_program(const string_t& name) {
    const auto is_program = [](const string_t& path) {
        return access(path.c_str(), X_OK) == 0 && !path_is_dir(path);
    };
    if (name.find("/") != string_t::not_found)
        return is_program(name) ? name : string_t();
    for (tokenizer_t directories(std::getenv("PATH"), ":", true); directories.has_token();
         directories.next()) {
        string_t path = path_join(directories.token(), name);
        if (is_program(path))
            return path;
    }
    return {};
}

void take_own_file_mask() {
    given_mask = umask(own_mask);
    pthread_atfork(nullptr, nullptr, [] { umask(given_mask); });
}

void process_replace(const program_t& program) {
    const std::vector<char*> arguments = as_vector(program.arguments);
    const string_t& path = program.file.is_empty() ? program.arguments.first() : program.file;
    umask(given_mask);
    give_back_file_limit();
    become(path.c_str(), arguments.data(), given_environment(), nullptr, {}, program, getppid());
    log_write_l4(log(), "this process can't become %S (%i)", path, errno);
    umask(own_mask);
}

process_handle_t process_start(const program_t& program) {
    const string_t path = program.file.is_empty() ? find_program(program.arguments.first()) : program.file;
    const std::vector<char*> arguments = as_vector(program.arguments);
    const std::vector<char*> environment =
        program.environment ? as_vector(*program.environment) : std::vector<char*>();
    const bool is_other_user = program.user && program.user->user_id != getuid();
    const std::vector<gid_t> groups = is_other_user ? groups_of(*program.user) : std::vector<gid_t>();

    // The new program closes its end by starting; before that, only an error number comes.
    int ends[2];
    if (path.is_empty() || pipe2(ends, O_CLOEXEC) != 0) {
        log_write_l4(log(), "%S can't be started", program.arguments.first());
        return {};
    }
    const fd_handle_t report(ends[0]);
    fd_handle_t reporter(ends[1]);

    sigset_t all, before; // until the child has no handlers, it must not run those of this process
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const pid_t own = getpid();
    const pid_t pid = fork();
    if (pid == 0) {
        become(path.c_str(),
               arguments.data(),
               program.environment ? environment.data() : given_environment(),
               is_other_user ? &*program.user : nullptr,
               groups,
               program,
               own);
        const int error = errno;
        [[maybe_unused]] const ssize_t written = write(reporter.fd(), &error, sizeof(error));
        _exit(127);
    }
    int error = errno;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    reporter.close();
    if (pid > 0 && read_fully(report.fd(), {reinterpret_cast<uint8_t*>(&error), sizeof(error)}) == 0)
        return {.pid = pid};
    if (pid > 0)
        waitpid(pid, nullptr, 0);
    log_write_l4(log(), "%S can't be started (%i)", path, error);
    return {};
}

} // namespace base
