#include "app/program.h"

#include <sys/stat.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "base/errors/log.h"
#include "base/files/directories.h"
#include "base/processes/login_session.h"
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

// The updater and other versions start modes that this one has no use for. But whoever types a command wants
// to know.
int do_nothing(process_mode_t mode) {
    if (!is_command(mode))
        return 0;
    std::fprintf(
        stderr, "%s did nothing: this version doesn't have it.\n", string_t(option_of(mode)).c_str());
    return 1;
}

} // namespace

int run_program(int argc, char** argv, std::span<const role_t> more) {
    umask(0); // all files get the mode that they are made with
    locale_ensure_utf8();
    set_current_thread_name("kelvane");
    program_version_set({version_major, version_minor, version_patch, 0, nullptr, release_label});

    builtin_blobs_set(embedded_resource("custom_build.bin"));
    static const string_t prefix = find_builtin_blob("custom_prefix").value_or(char_view_t());
    if (!prefix.is_empty())
        set_custom_prefix(prefix.c_str());

    const auto arguments = read_arguments(argc, argv);
    if (!arguments)
        return 1;
    const role_t* const role = find_role(arguments->mode, more);
    if (!role)
        return do_nothing(arguments->mode);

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
