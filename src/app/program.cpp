#include "app/program.h"

#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "app/process_launcher.h"
#include "base/errors/log.h"
#include "base/files/directories.h"
#include "base/processes/login_session.h"
#include "base/processes/process.h"
#include "base/system/clocks.h"
#include "base/system/platform.h"
#include "base/system/program.h"
#include "base/system/version.h"
#include "base/threads/thread.h"
#include "config/custom_build.h"
#include "config/resources.h"
#include "desktop/bus_thread.h"
#include "desktop/login_manager.h"
#include "desktop/process_table.h"
#include "display/pixel_kernels.h"

namespace app {

namespace {

// As behind "<&- >&- 2>&-". The next files and connections would take these numbers, and be
// sent all that is printed, also by libraries.
void open_missing_streams() {
    for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        if (fcntl(standard, F_GETFD) < 0)
            open("/dev/null", O_RDWR); // it gets the lowest free number
    }
}

std::optional<command_line_args_t> read_arguments(int argc, char** argv) {
    try {
        return command_line_args_t({argv + 1, argv + argc}, mode::frontend);
    } catch (const parse_exception_t& exception) {
        std::fprintf(stderr, "%s\n", exception.text());
        return {};
    }
}

// All users can read what a process was started with, for as long as it runs.
void hide_password(std::span<char* const> arguments, const string_t& password) {
    for (char* const argument : arguments) {
        if (!password.is_empty() && char_view_t(argument).ends_with((":" + password).view()))
            std::memset(argument + std::strlen(argument) - password.length(), '*', password.length());
    }
}

// The login session at the screen, for who was started without a display.
std::optional<login_session_t> find_screen() {
    if (std::getenv("DISPLAY"))
        return {};
    bus_thread_t bus;
    follow_login_sessions(bus);
    return active_login_session();
}

// Whoever comes over another line, as a remote shell or cron, needs all that his programs at the screen have:
// the login manager may not know the display, and there is a key to it. A window of root's must not get that:
// it would stand where others can use it.
void choose_display(const login_session_t& screen) {
    const environment_t theirs =
        getuid() == 0 ? environment_t{{"DISPLAY", screen.display}} : login_session_environment(screen);
    for (const auto& [name, value] : theirs) {
        if (!value.is_empty())
            setenv(name.c_str(), value.c_str(), 1);
    }
}

// What a user's programs have may also name code that they load. It must find neither root's rights nor the
// terminal from which root has come, where it could type. So root starts it as the service does.
int unblock_as_user(const login_session_t& screen, const process_start_t& start) {
    const string_array_t arguments = unblock_arguments(start.arguments.unblock_numbers);
    const auto program = program_with(login_session_environment(screen), screen.user_id);
    child_program_t child =
        program ? start_again(start.installation, arguments, *program) : child_program_t();
    std::optional<int> status;
    while (child.is_set() && !status) {
        sleep_ms(10);
        status = child.status();
    }
    return status.value_or(1);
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
    program_version_set({version_major, version_minor, version_patch, KELVANE_REVISION, KELVANE_BUILD});
}

int run_program(int argc, char** argv, std::span<const role_t> more) {
    open_missing_streams();
    take_own_file_mask();
    locale_ensure_utf8();
    set_current_thread_name("kelvane");
    set_own_version();

    builtin_blobs_set(embedded_resource("custom_build.bin"));
    // Editors end a file with a line break.
    static const string_t prefix = view_trim(find_builtin_blob("custom_prefix").value_or(char_view_t()));
    if (!prefix.is_empty())
        set_custom_prefix(prefix.c_str());

    const auto arguments = read_arguments(argc, argv);
    if (!arguments)
        return 1;
    if (arguments->help)
        return std::fputs(command_line_help, stdout) < 0 || std::fflush(stdout) != 0;
    for (uint32_t i = 0; i < arguments->unknown.count(); ++i)
        std::fprintf(stderr, "There is no option %s: see --help\n", arguments->unknown.at(i).c_str());
    hide_password({argv + 1, argv + argc}, arguments->uri_password);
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
    log_separator();
    log_write_l6("main",
                 "%s, build %u (%s), settings prefix %s, custom client \"%S\"",
                 release_label,
                 program_version().build,
                 program_version().revision,
                 product_config_prefix(),
                 custom_client_id());
    log_write_l6("main", "%S", os_description(os_kernel_release | os_kernel_version | os_machine));

    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGCHLD, SIG_DFL); // ignored, as a parent may hand it on, no end of a program would be told
    pixel_kernels_init();
    const process_start_t start{*arguments, installation};
    if (const auto screen = role->needs_display ? find_screen() : std::nullopt) {
        if (role->mode == mode::unblock_input && getuid() == 0)
            return unblock_as_user(*screen, start);
        choose_display(*screen);
    }
    return role->run(start, *role);
}

} // namespace app
