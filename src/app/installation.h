#pragma once

#include <stop_token>

#include "config/app_paths.h"
#include "config/setup.h"
#include "ipc/link_end.h"

namespace app {

// An installation is its folders: settings, log and the service's socket lie there, so several of them work
// side by side. Its processes name them to each other on the command line.
//
//   of the computer     /etc/kelvane, its service belongs to root
//   of one user         ~/.kelvane, with a service of their own
class installation_t {
public:
    explicit installation_t(given_folders_t given = {}) : given_(std::move(given)) {}

    bool is_system_wide = false; // known once there is a service

    const given_folders_t& given_folders() const { return given_; }
    string_array_t arguments() const; // for another process of this installation
    string_t service_folder(bool system_wide) const;

    // Finds the folders and fills the store, as this role needs it. False, and logged, where this process
    // can't have its settings.
    [[nodiscard]] bool load_settings(process_mode_t mode, config_setup_t setup, config_store_t& store) const;

private:
    given_folders_t given_;
};

// For who needs a service: that of the computer, else the user's own, else a new one. It may take as long as
// that needs to start. Invalid where it can't, or when nothing answers for a minute.
link_end_t find_service(installation_t& installation, const std::stop_token& gives_up = {});
// Only one that runs.
link_end_t find_running_service(installation_t& installation);
// The one that has started this process: the computer and its user may both have one.
link_end_t find_starting_service(installation_t& installation);

// After an update, to which only the new program can talk.
bool has_newer_service(const installation_t& installation, bool is_system_wide);
// For who has found the user's own: whether the computer has one by now, or a newer program. It may take a
// second.
bool has_better_service(const installation_t& installation);

} // namespace app
