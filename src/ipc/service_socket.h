#pragma once

#include <cstdint>

#include "base/errors/log.h"
#include "base/text/string.h"
#include "base/threads/waitable.h"
#include "ipc/link_end.h"

namespace app {

// How processes find their service: by a socket in a folder where only the service's user can write. It has
// the name of the version, with the number of the release if there is one, so those of different programs
// never meet.
//
//   /run/kelvane/6.2.1-1234         the system-wide service's
//   /run/user/1000/kelvane/6.2.1    that of a user's own; without such a folder, in that of his settings
//
// An installation that has its settings in other folders has its socket there, too. Most memory sticks can't
// hold one: there, a file in its place has the name of a socket that needs none.
string_t service_folder(bool is_system_wide);
string_t service_socket_name();

// Waits for a service that is just starting. Invalid when there is none, it refuses, or doesn't answer in
// time; also where one of another user than root or our own answers.
link_end_t connect_to_service(const string_t& folder, uint32_t timeout_ms = 10000);
// Whether other users get in, too: an installation may have one folder for all of its settings.
bool is_system_wide_service(const string_t& folder);

// The service's side.
class service_socket_t {
public:
    service_socket_t(string_t folder, bool is_system_wide)
        : folder_path_(std::move(folder)), is_system_wide_(is_system_wide) {}
    ~service_socket_t(); // who connects from now on finds no service
    service_socket_t(const service_socket_t&) = delete;
    service_socket_t& operator=(const service_socket_t&) = delete;

    // First of all: there is one service for a folder, as long as it lives.
    enum class lock_t : uint8_t { held, other_is_running, failed };
    [[nodiscard]] lock_t lock();
    // Then: who connects from now on waits for ipc_service_t. Without the lock it fails.
    [[nodiscard]] bool open();

    bool is_system_wide() const { return is_system_wide_; } // else only the own user gets in
    fd_handle_t& socket() { return socket_; }

private:
    string_t path(const char* suffix = "") const;

    log_source_t log_{"service socket"};
    const string_t folder_path_;
    const bool is_system_wide_;
    fd_handle_t folder_;
    fd_handle_t lock_;
    fd_handle_t socket_;
};

} // namespace app
