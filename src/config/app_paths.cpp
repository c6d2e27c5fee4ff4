#include "config/app_paths.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <optional>
#include <sstream>
#include <utility>

#include "base/errors/log.h"
#include "base/files/directories.h"
#include "base/files/file_system.h"
#include "base/files/file_update.h"
#include "base/files/owner_rights.h"
#include "base/files/paths.h"
#include "base/processes/login_session.h"
#include "base/system/program.h"
#include "base/system/user.h"
#include "base/threads/waitable.h"
#include "config/old_config.h"

namespace base {

namespace {

constexpr uint32_t secret_mode = 0600;
constexpr uint32_t public_mode = 0644;

constexpr struct {
    const char* name;
    uint32_t mode;
    bool is_needed;
} config_files[] = {
    {"service.conf", secret_mode, true},
    {"system.conf", public_mode, true},
    {"connection_trace.txt", public_mode, false}}; // administrators move it, delete it, or guard it

constexpr const char* log_source = "app_paths";

bool make_public_dir(const string_t& path) {
    return mkdir(path.c_str(), 0755) == 0 || (errno == EEXIST && chmod(path.c_str(), 0755) == 0);
}

bool make_own_dir(const string_t& path, uint32_t mode) {
    return mkdir(path.c_str(), mode) == 0 || errno == EEXIST;
}

// Whether this process can use the settings there. A file that is missing is made; where it can only read,
// the secrets aren't for it.
bool config_files_prepare(const string_t& directory, bool is_read_only) {
    const owner_rights_t rights(directory);
    for (const auto& [name, mode, is_needed] : config_files) {
        const string_t path = path_join(directory, name);
        if (is_read_only && mode == secret_mode)
            continue;
        const int flags = is_read_only ? O_RDONLY : O_RDWR | O_CREAT;
        const bool is_there =
            fd_handle_t(open(path.c_str(), flags | O_NONBLOCK | O_CLOEXEC, mode)).is_valid();
        if (!is_there && is_needed)
            return false;
        if (!is_there || is_read_only)
            continue;
        fchmodat(AT_FDCWD, path.c_str(), mode, AT_SYMLINK_NOFOLLOW); // a link may lead to anything
        // A file that was moved here, as by "sudo mv", is still its writer's, who could go on changing it.
        if (geteuid() == 0 && !rights.are_borrowed() &&
            fchownat(AT_FDCWD, path.c_str(), 0, -1, AT_SYMLINK_NOFOLLOW) != 0)
            log_write_l4(log_source, "%S can't be made root's (%i)", path, errno);
    }
    return true;
}

bool is_usable_dir(const string_t& path) {
    return path_is_dir(path) && path_is_rw_for_user(path);
}

// Those that the user's desktop names in lines like XDG_DESKTOP_DIR="$HOME/Desktop", or else our own.
void find_user_folders(const string_t& home, directories_t& out) {
    const owner_rights_t rights(out.user_config);
    constexpr std::pair<char_view_t, string_t directories_t::*> folders[] = {
        {"XDG_DESKTOP_DIR=", &directories_t::desktop},
        {"XDG_DOWNLOAD_DIR=", &directories_t::download},
        {"XDG_DOCUMENTS_DIR=", &directories_t::documents},
        {"XDG_PICTURES_DIR=", &directories_t::pictures},
        {"XDG_VIDEOS_DIR=", &directories_t::videos},
    };
    string_t names;
    (void)file_read_text(home + "/.config/user-dirs.dirs", names); // there may be none
    std::istringstream file(names.c_str());
    for (std::string line; std::getline(file, line);) {
        for (const auto& [start, folder] : folders) {
            if (!line.starts_with(start))
                continue;
            // The quotes go first: a name with blanks is expanded word by word.
            const string_t quoted = line.substr(start.size());
            const string_t path = shell_expand_words(string_strip_enclosing(quoted, '"'));
            if (is_usable_dir(path))
                out.*folder = path;
        }
    }

    for (const string_t& path : {home + "/Desktop", home + "/desktop"}) {
        if (out.desktop.is_empty() && is_usable_dir(path))
            out.desktop = path;
    }
    if (out.download.is_empty()) {
        out.download = path_join(out.user_config, "incoming");
        make_own_dir(out.download, 0700);
    }
    const auto fill = [](string_t& folder, const string_t& other) {
        if (folder.is_empty())
            folder = other;
    };
    fill(out.desktop, home);
    fill(out.pictures, out.desktop);
    fill(out.documents, out.user_config);
    fill(out.videos, out.user_config);
}

} // namespace

string_t own_dir(const string_t& home) {
    return home + "/." + program_name();
}

bool app_paths_init(process_mode_t mode, bool is_system_wide, const given_folders_t& given) {
    const bool is_service = mode == process_mode_t::service;
    const auto at_screen = active_login_session();
    const auto desktop_user = at_screen ? find_user(at_screen->user_id) : std::nullopt;
    const auto owner = is_service ? find_user(0) : desktop_user;
    const string_t home = owner ? owner->home : string_t(std::getenv("HOME"));
    if (home.is_empty())
        log_write_l4(log_source, "There is no home directory");

    directories_t found;
    const auto or_else = [](const string_t& first, const string_t& second) {
        return first.is_empty() ? second : first;
    };
    found.user_config = or_else(given.user, own_dir(home));
    found.system_config =
        is_system_wide ? or_else(given.system, string_t("/etc/") + program_name()) : found.user_config;

    if (!is_service) {
        // Root may come first in a user's session. What it makes there is the user's.
        const owner_rights_t rights(found.user_config);
        if (!make_own_dir(found.user_config, 0755)) {
            log_write_l4(log_source, "%S can't be made (%i)", found.user_config, errno);
            if (mode != process_mode_t::backend)
                return false;
        }
        const string_t user_conf = path_join(found.user_config, "user.conf");
        const fd_handle_t own(
            open(user_conf.c_str(), O_RDONLY | O_CREAT | O_NONBLOCK | O_CLOEXEC, secret_mode));
        // Root's, as after "sudo cp" of a backup. All lists would be empty, and lose what comes into them.
        if (!own.is_valid() && errno == EACCES && mode != process_mode_t::backend) {
            log_write_l4(log_source, "%S belongs to somebody else", user_conf);
            return false;
        }
    } else {
        const bool is_new = is_system_wide && !path_is_dir(found.system_config);
        make_public_dir(found.system_config);
        if (is_new && given.system.is_empty())
            take_over_old_config(desktop_user, found.system_config);
    }
    const bool is_read_only = is_system_wide && !is_service;
    if (!config_files_prepare(found.system_config, is_read_only) &&
        (is_read_only || !make_public_dir(found.system_config) ||
         !config_files_prepare(found.system_config, false))) {
        log_write_l4(log_source, "The settings in %S can't be used (%i)", found.system_config, errno);
        return false;
    }

    if (!is_service)
        find_user_folders(home, found);
    found.temp = is_usable_dir("/tmp") ? "/tmp" : found.user_config;
    log_write_l6(log_source, "The settings are in %S and %S", found.user_config, found.system_config);
    dirs_setup(std::move(found));
    return true;
}

void trace_dir_init(process_mode_t mode, const given_folders_t& given) {
    const auto can_hold_trace = [](const string_t& directory) {
        const string_t path = path_join(directory, string_format("%s.trace", program_name()));
        return fd_handle_t(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, secret_mode)).is_valid();
    };
    // In a folder of another user, root's trace could lead to any file, or wait for a lock for ever.
    const auto if_safe = [](const string_t& folder) {
        return owner_rights_t(folder).are_borrowed() ? string_t() : folder;
    };
    const string_t system = if_safe(given.system), user = if_safe(given.user);
    const bool is_given = !system.is_empty();
    string_t directory = is_given ? system : "/var/log";
    if (mode != process_mode_t::service || (is_given && !make_public_dir(directory)) ||
        !can_hold_trace(directory)) {
        const string_t home = home_dir();
        directory = user.is_empty() ? own_dir(home.is_empty() ? "/tmp" : home) : user;
        mkdir(directory.c_str(), 0755);
        can_hold_trace(directory); // makes it with its mode; without it the process runs untraced
    }
    trace_dir_set(directory);
}

} // namespace base
