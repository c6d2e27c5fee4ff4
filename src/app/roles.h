#pragma once

#include <span>

#include "app/command_line.h"
#include "app/installation.h"

namespace app {

// What a process is told about itself.
struct process_start_t {
    const command_line_args_t& arguments;
    installation_t& installation;
};

// A process has one role from its start to its end. A new one is a row of the table in roles.cpp, and a
// function.
struct role_t {
    process_mode_t mode;
    const char* label;          // in the log
    config_setup_t settings;    // see config/setup.h; for installation_t::load_settings()
    bool needs_display = false; // DISPLAY is set then, if there is any display
    int (*run)(const process_start_t& start, const role_t& role); // returns the exit status
};

// Null for a mode that does nothing. Those of `more` come first.
const role_t* find_role(process_mode_t mode, std::span<const role_t> more = {});

// The roles of this layer.
int run_frontend(const process_start_t& start, const role_t& role);
int run_admin_settings(const process_start_t& start, const role_t& role);
int run_message_window(const process_start_t& start, const role_t& role);
int run_tray(const process_start_t& start, const role_t& role);
int run_backend(const process_start_t& start, const role_t& role);
int run_service(const process_start_t& start, const role_t& role);
int print_alias(const process_start_t& start, const role_t& role);
int print_id(const process_start_t& start, const role_t& role);
int print_status(const process_start_t& start, const role_t& role);
int print_version(const process_start_t& start, const role_t& role);
int set_password(const process_start_t& start, const role_t& role);
int ask_for_update(const process_start_t& start, const role_t& role);
int unblock_input(const process_start_t& start, const role_t& role);

} // namespace app
