#include "app/installation.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "app/command_line.h"
#include "app/process_launcher.h"
#include "base/system/clocks.h"
#include "base/system/user.h"
#include "desktop/process_table.h"
#include "ipc/service_socket.h"
#include "security/profile_upgrade.h"

namespace app {

namespace {

constexpr uint32_t patience_ms = 60000;
constexpr uint32_t pause_ms = 10;
constexpr uint32_t restart_ms = 500;

const log_source_t& log() {
    static const log_source_t source("installation");
    return source;
}

link_end_t find_in(installation_t& installation, const string_t& folder) {
    link_end_t found = connect_to_service(folder);
    if (found.is_valid())
        installation.is_system_wide = is_system_wide_service(folder);
    return found;
}

} // namespace

string_array_t installation_t::arguments() const {
    string_array_t result;
    if (!given_.user.is_empty())
        result.append_all({"--user-path", given_.user});
    if (!given_.system.is_empty())
        result.append_all({"--global-cfg-path", given_.system});
    return result;
}

string_t installation_t::service_folder(bool system_wide) const {
    const string_t& given = system_wide ? given_.system : given_.user;
    if (!given.is_empty())
        return given;
    const string_t usual = app::service_folder(system_wide);
    return usual.is_empty() ? own_dir(home_dir()) : usual;
}

bool installation_t::load_settings(process_mode_t mode, config_setup_t setup, config_store_t& store) const {
    given_folders_t folders = given_;
    if (!is_system_wide && getuid() == 0 &&
        folders.user.is_empty()) // else root would take those at the screen
        folders.user = own_dir(home_dir());
    // Who changes nothing of the user's own needs no folder for that, as a backend does without: a monitor's
    // user often has no home, and root's is closed to many a unit of systemd.
    const bool has_own = mode == mode::service || setup.written.contains(layer_id_t::user);
    if (!app_paths_init(has_own ? mode : mode::backend, is_system_wide, folders))
        return false;
    setup.is_system_wide = is_system_wide;
    try {
        config_init_layers(store, with_profiles(std::move(setup)));
    } catch (const std::exception& exception) {
        log_write_l4(log(), "the settings can't be used: %s", exception.what());
        return false;
    }
    return true;
}

link_end_t find_running_service(installation_t& installation) {
    link_end_t found = find_in(installation, installation.service_folder(true));
    return found.is_valid() ? std::move(found) : find_in(installation, installation.service_folder(false));
}

link_end_t find_starting_service(installation_t& installation) {
    const auto parent = find_process(getppid());
    const bool is_users_own = getuid() != 0 && parent && parent->user_id == getuid();
    link_end_t found =
        is_users_own ? find_in(installation, installation.service_folder(false)) : link_end_t();
    return found.is_valid() ? std::move(found) : find_running_service(installation);
}

bool has_newer_service(const installation_t& installation, bool is_system_wide) {
    if (newer_program().is_empty())
        return false;
    const string_t own_socket = service_socket_name();
    // By its name: on a memory stick it is a plain file, among the settings.
    const auto is_newer_socket = [&](const std::filesystem::directory_entry& file) {
        const std::string name = file.path().filename();
        const bool is_socket = name[0] >= '0' && name[0] <= '9' && !name.ends_with(".lock");
        return is_socket && own_socket != name.c_str();
    };
    std::error_code error;
    const std::filesystem::directory_iterator files(installation.service_folder(is_system_wide).c_str(),
                                                    error);
    return std::ranges::any_of(files, is_newer_socket);
}

// The program has been installed for the whole computer, or its service was away for a moment when this
// process came. With two of them, whoever calls this computer reaches either, and only one has its password.
bool has_better_service(const installation_t& installation) {
    constexpr uint32_t look_ms = 1000; // a call may wait for this thread
    const string_t folder = installation.service_folder(true);
    return (is_system_wide_service(folder) && connect_to_service(folder, look_ms).is_valid()) ||
           has_newer_service(installation, true) || has_newer_service(installation, false);
}

link_end_t find_service(installation_t& installation, const std::stop_token& gives_up) {
    const uint64_t end = monotonic_ms() + patience_ms;
    child_program_t starting;
    for (uint64_t next_start = 0; monotonic_ms() < end && !gives_up.stop_requested(); sleep_ms(pause_ms)) {
        link_end_t found = find_running_service(installation);
        if (found.is_valid())
            return found;
        const auto status = starting.status();
        if (status && *status != 0) {
            log_write_l4(log(), "there is no service, and a new one ends with %i", *status);
            return {};
        }
        // With status 0, another one was first. That should answer soon, but may also just be ending.
        if (status)
            next_start = monotonic_ms() + restart_ms;
        if (!starting.is_set() && monotonic_ms() >= next_start)
            starting = start_again(installation, {option_of(mode::local_service)});
    }
    log_write_l4(log(), "no service answers");
    return {};
}

} // namespace app
