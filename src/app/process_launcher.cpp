#include "app/process_launcher.h"

#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <vector>

#include "actor/run_on.h"
#include "actor/scheduler.h"
#include "base/system/program.h"
#include "base/system/user.h"
#include "desktop/process_table.h"

namespace app {

namespace {

// Those that nobody watches any more. They are looked after whenever another one joins them.
void leave(const process_handle_t& child) {
    static std::mutex mutex;
    static std::vector<process_handle_t> left;
    const std::lock_guard guard(mutex);
    left.push_back(child);
    std::erase_if(left, [](const auto& handle) { return waitpid(handle.pid, nullptr, WNOHANG) != 0; });
}

} // namespace

std::optional<program_t> program_with(environment_t environment, uint32_t user_id) {
    program_t program{.environment = string_array_t()};
    if (!environment.contains("DISPLAY"))
        return {};
    if (getuid() == 0) {
        program.user = find_user(user_id);
        if (!program.user)
            return {};
        environment["HOME"] = program.user->home;
        environment["USER"] = environment["LOGNAME"] = program.user->name;
        environment.erase("XDG_USER_DIR");
        environment.erase("XDG_SESSION_COOKIE");
    }
    for (const auto& [name, value] : environment)
        program.environment->push(name + "=" + value);
    return program;
}

child_program_t::~child_program_t() {
    if (is_set())
        leave(handle_);
}

std::optional<int> child_program_t::status() {
    int status = 0;
    if (!is_set() || waitpid(handle_.pid, &status, WNOHANG) == 0)
        return {};
    handle_ = {};
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// The file may have been replaced by an update. Its new version wouldn't find this one's service, so the link
// is used that leads to the old file.
static child_program_t start_for(const installation_t& installation, const string_array_t& arguments,
                                 program_t program) {
    program.arguments.append_all(arguments);
    program.arguments.append_all(installation.arguments());
    program.is_new_session = true;
    return child_program_t(process_start(program));
}

child_program_t start_again(const installation_t& installation, const string_array_t& arguments,
                            program_t program) {
    program.file = "/proc/self/exe";
    program.arguments = {program_name()};
    return start_for(installation, arguments, std::move(program));
}

string_t newer_program() {
    constexpr char_view_t is_gone = " (deleted)"; // the kernel's mark
    std::array<char, PATH_MAX> path{};
    const ssize_t size = readlink("/proc/self/exe", path.data(), path.size());
    char_view_t own(path.data(), size > 0 ? static_cast<size_t>(size) : 0);
    if (!own.ends_with(is_gone))
        return {};
    own.remove_suffix(is_gone.size());
    const string_t newer(own);
    return access(newer.c_str(), X_OK) == 0 ? newer : string_t();
}

child_program_t start_newer(const installation_t& installation, const string_array_t& arguments) {
    const string_t newer = newer_program();
    if (newer.is_empty())
        return start_again(installation, arguments);
    program_t program;
    program.arguments = {newer};
    return start_for(installation, arguments, std::move(program));
}

process_launcher_t::process_launcher_t(const installation_t& installation, dispatcher_t& workers,
                                       ipc_service_t& processes, callable_t<void(int32_t, int)> on_end)
    : installation_(installation), workers_(workers), processes_(processes), on_end_(std::move(on_end)) {}

process_launcher_t::~process_launcher_t() {
    for (auto& [pid, child] : children_)
        processes_.scheduler().watch_remove(child.end);
}

process_handle_t process_launcher_t::start(const login_session_t& screen, const string_array_t& arguments) {
    return start(screen.user_id, arguments, [&] {
        return getuid() == 0 ? program_with(login_session_environment(screen), screen.user_id) : program_t{};
    });
}

process_handle_t process_launcher_t::start_beside(const ipc_process_t& process,
                                                  const string_array_t& arguments) {
    return start(process.user_id, arguments, [&] {
        return program_with(process_environment(process.handle.pid, process.user_id), process.user_id);
    });
}

process_handle_t process_launcher_t::start(uint32_t user_id, const string_array_t& arguments,
                                           const callable_t<std::optional<program_t>()>& program) {
    child_program_t child;
    fiber::fiber_run_on(workers_, [&] {
        if (const auto found = program())
            child = start_again(installation_, arguments, *found);
        else
            log_write_l4(log_, "user %u has no account or no display", user_id);
    });
    const process_handle_t handle = child.handle();
    if (!handle.is_set())
        return {};
    log_write_l6(log_, "%S has the number %i, for user %u", arguments.first(), handle.pid, user_id);

    fd_handle_t end(static_cast<int>(syscall(SYS_pidfd_open, handle.pid, 0)));
    if (!end.is_valid()) {
        log_write_l4(log_, "%i can't be watched (%i), and is ended", handle.pid, errno);
        handle.terminate();
        return {};
    }
    processes_.add_child(handle, getuid() == 0 ? user_id : getuid());
    child_end_t& started = children_[handle.pid] = {std::move(child), std::move(end)};
    processes_.scheduler().watch_add(
        started.end, poll_read, [this, pid = handle.pid](uint32_t) { on_end(pid); });
    return handle;
}

// The links of a process close a moment before it has ended. Until then, the kernel's flags tell.
bool process_launcher_t::is_alive(const process_handle_t& process) const {
    constexpr uint32_t is_exiting = 4;
    if (!has(process))
        return false;
    char state[512] = {};
    const fd_handle_t file(open(string_format("/proc/%i/stat", process.pid).c_str(), O_RDONLY | O_CLOEXEC));
    const bool is_read = read(file.fd(), state, sizeof(state) - 1) > 0;
    const char* const name_end = std::strrchr(state, ')');
    uint32_t flags = is_exiting;
    if (is_read && name_end)
        std::sscanf(name_end, ") %*c %*d %*d %*d %*d %*d %u", &flags);
    return !(flags & is_exiting);
}

void process_launcher_t::kill(const process_handle_t& process) const {
    if (!has(process))
        return;
    log_write_l4(log_, "%i hangs, and is killed", process.pid);
    ::kill(process.pid, SIGKILL);
}

void process_launcher_t::on_end(int32_t pid) {
    const auto found = children_.find(pid);
    processes_.scheduler().watch_remove(found->second.end);
    processes_.remove_child({.pid = pid}); // from now on, another process may get the number
    const int status = found->second.child.status().value_or(0);
    log_write_l6(log_, "%i has ended with %i", pid, status);
    children_.erase(found);
    on_end_(pid, status);
}

} // namespace app
