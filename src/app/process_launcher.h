#pragma once

#include <map>
#include <optional>

#include "app/installation.h"
#include "base/processes/login_session.h"
#include "base/processes/process.h"
#include "desktop/process_table.h"
#include "ipc/ipc_service.h"

namespace app {

// A process that this one has started. It goes on when the object does; its end is noted sooner or later.
class child_program_t {
public:
    explicit child_program_t(const process_handle_t& handle = {}) : handle_(handle) {}
    child_program_t(child_program_t&& other) noexcept : handle_(std::exchange(other.handle_, {})) {}
    child_program_t& operator=(child_program_t&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~child_program_t();

    const process_handle_t& handle() const { return handle_; }
    bool is_set() const { return handle_.is_set(); }
    std::optional<int> status(); // its exit status, once, when it has ended; 128 and more for a signal

private:
    process_handle_t handle_;
};

// Has a program run in that environment, and as that user where root starts it. Nothing where this person
// can't be shown anything.
std::optional<program_t> program_with(environment_t environment, uint32_t user_id);
// Starts this program anew, for the same installation. `program` has all but the arguments.
child_program_t start_again(const installation_t& installation, const string_array_t& arguments,
                            program_t program = {});
// What an update has put in the place of this program's file; "" for nothing.
string_t newer_program();
// Starts that, or without it this program anew.
child_program_t start_newer(const installation_t& installation, const string_array_t& arguments);

// Starts processes for the service, and waits for their ends. Root's service starts them for whoever sits at
// the screen, with that user's rights, groups and environment.
class process_launcher_t {
public:
    // The call comes after a process has ended, with its exit status: 128 and more for a signal.
    process_launcher_t(const installation_t& installation, dispatcher_t& workers, ipc_service_t& processes,
                       callable_t<void(int32_t pid, int status)> on_end);
    ~process_launcher_t(); // its processes go on, and notice the service's end by themselves
    process_launcher_t(const process_launcher_t&) = delete;
    process_launcher_t& operator=(const process_launcher_t&) = delete;

    // Only the calling fiber waits. Empty when the process can't be started: the user has no account or no
    // display, or the fiber is to end.
    process_handle_t start(const login_session_t& screen, const string_array_t& arguments);
    // On the same desktop as that process, for its user.
    process_handle_t start_beside(const ipc_process_t& process, const string_array_t& arguments);
    bool has(const process_handle_t& process) const { return children_.contains(process.pid); }
    bool is_alive(const process_handle_t& process) const; // false from the moment when its links close
    void kill(const process_handle_t& process) const;     // one that hangs

    const installation_t& installation() const { return installation_; }

private:
    struct child_end_t {
        child_program_t child;
        fd_handle_t end; // readable then
    };

    process_handle_t start(uint32_t user_id, const string_array_t& arguments,
                           const callable_t<std::optional<program_t>()>& program);
    void on_end(int32_t pid);

    log_source_t log_{"launcher"};
    const installation_t installation_;
    dispatcher_t& workers_;
    ipc_service_t& processes_;
    const callable_t<void(int32_t, int)> on_end_;
    std::map<int32_t, child_end_t> children_;
};

} // namespace app
