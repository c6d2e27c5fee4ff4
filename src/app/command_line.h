#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/blob.h"
#include "base/containers/string_lists.h"
#include "base/names.h"
#include "base/text/format.h"
#include "config/app_paths.h"

namespace app {

// Modes that are named in code; option_mode_table has them all.
namespace mode {
constexpr process_mode_t local_service{1}, service{2}, backend{3}, frontend{6}, accept{7}, tray{8},
    admin_settings{18}, set_password{27}, remove_password{28}, get_alias{29}, get_id{30}, get_status{32},
    version{34}, settings{37}, unblock_input{40}, message_window{42}, finish_update{26};
}

// What a process is told when it starts. The mode decides on its role (roles.h); the rest is for that role.
//
//   kelvane 123456789 --fullscreen          the window, with a session; --auto-close ends both together
//   kelvane --backend --user-path /tmp/b    a backend of the installation in that folder
//   kelvane --set-password                  a command for scripts
//
// An argument that is no option names the computer to connect to, also as a link: kelvane:123456789
struct command_line_args_t {
    // Raises parse_exception_t with a text for the user. The program's own path isn't among the arguments.
    command_line_args_t(std::span<const char* const> arguments, process_mode_t default_mode);

    process_mode_t mode{0};
    uint32_t settings_type = 0; // the page of the settings that `--settings:NAME` opens
    uint32_t welcome_session = 0;
    int32_t view_mode = -1; // as in kl.image.viewmode, which counts without one

    bool show_settings = false, fullscreen = false, silent = false, with_password = false,
         file_transfer = false, vpn = false, auto_close = false, accept_invitation = false, help = false;

    string_t connect_address; // of the computer to call, as typed; "" for none
    string_t uri_password;    // what a link brings with it, as Base64
    string_t global_config_path;
    string_t user_path;
    string_t play_file; // a recording
    blob_t invitation;
    array_t<int32_t> unblock_numbers;
    string_array_t parameters; // free arguments of the modes that take some
    string_array_t unknown;    // options that mean nothing

    // Takes an address as users type it, or a link. False where it is none; then everything stays.
    bool set_connect_address(char_view_t text);

private:
    void set_mode(process_mode_t its_mode);
    void parse(string_array_t arguments);
};

// What scripts and users can rely on.
extern const char command_line_help[];

// The option that leads to a mode, to name it in messages and to start it. "" for a number without one.
char_view_t option_of(process_mode_t mode);
// Of a process that gives a user these devices back.
template <class Number>
string_array_t unblock_arguments(const array_t<Number>& devices) {
    string_array_t arguments = {option_of(mode::unblock_input)};
    for (const Number device : devices)
        arguments.push(string_format("%i", static_cast<int32_t>(device)));
    arguments.push("--"); // ends the numbers, and is gone: the installation comes behind it
    return arguments;
}
// Whether somebody gives it as a command, and takes the exit status for its success.
bool is_command(process_mode_t mode);

} // namespace app
