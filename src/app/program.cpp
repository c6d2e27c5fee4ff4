#include "app/program.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "base/errors/log.h"
#include "base/files/directories.h"
#include "base/processes/login_session.h"
#include "base/processes/process.h"
#include "base/system/platform.h"
#include "base/system/program.h"
#include "base/system/version.h"
#include "base/threads/thread.h"
#include "config/custom_build.h"
#include "config/resources.h"
#include "desktop/bus_thread.h"
#include "desktop/login_manager.h"
#include "display/pixel_kernels.h"

namespace app {

namespace {

std::optional<command_line_args_t> read_arguments(int argc, char** argv) {
    try {
        return command_line_args_t({argv + 1, argv + argc}, mode::frontend);
    } catch (const parse_exception_t& exception) {
        std::fprintf(stderr, "%s\n", exception.text());
        return {};
    }
}

// The display of the screen, for who was started without one.
void choose_display() {
    if (std::getenv("DISPLAY"))
        return;
    bus_thread_t bus;
    follow_login_sessions(bus);
    if (const auto session = active_login_session(); session && !session->display.is_empty())
        setenv("DISPLAY", session->display.c_str(), 1);
}

// What somebody asks for, and this version can't do; "" for nothing. The updater and other versions also
// start modes that it has no use for.
string_t find_missing(const command_line_args_t& arguments, const role_t* role) {
    constexpr int32_t last_view_mode = 2; // others are no pictures of a screen, such as files
    if (!role)
        return is_command(arguments.mode) ? string_t(option_of(arguments.mode)) : string_t();
    if (arguments.view_mode < -1 || arguments.view_mode > last_view_mode)
        return string_format("--view-mode=%i", arguments.view_mode);
    return {};
}

} // namespace

void set_own_version() {
    program_version_set(
        {version_major, version_minor, version_patch, 0, nullptr, release_label, "", KELVANE_BUILD});
}

int run_program(int argc, char** argv, std::span<const role_t> more) {
    take_own_file_mask();
    locale_ensure_utf8();
    set_current_thread_name("kelvane");
    set_own_version();

    builtin_blobs_set(embedded_resource("custom_build.bin"));
    static const string_t prefix = find_builtin_blob("custom_prefix").value_or(char_view_t());
    if (!prefix.is_empty())
        set_custom_prefix(prefix.c_str());

    const auto arguments = read_arguments(argc, argv);
    if (!arguments)
        return 1;
    const role_t* const role = find_role(arguments->mode, more);
    if (const string_t missing = find_missing(*arguments, role); !missing.is_empty()) {
        std::fprintf(stderr, "%s did nothing: this version doesn't have it.\n", missing.c_str());
        return 1;
    }
    if (!role)
        return 0;

    installation_t installation({.user = arguments->user_path, .system = arguments->global_config_path});
    trace_dir_init(role->mode, installation.given_folders());
    log_set_file_path(trace_path(string_format("%s.trace", program_name())));
    log_set_role(role->label);
    log_write_l6("main", "%s, settings prefix %s", release_label, product_config_prefix());

    std::signal(SIGPIPE, SIG_IGN);
    pixel_kernels_init();
    if (role->needs_display)
        choose_display();
    return role->run({*arguments, installation}, *role);
}

} // namespace app
