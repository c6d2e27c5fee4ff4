#include "config/old_config.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "base/errors/log.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/files/file_update.h"
#include "base/files/paths.h"
#include "config/app_paths.h"

namespace base {

namespace {

constexpr const char* log_source = "old_config";
constexpr off_t max_file_size = 16 << 20;

// Users can put a link or anything else in the place of their files, at any time. So root takes only what it
// has looked at after opening it.
std::optional<string_t> read_file_of(uint32_t user, const string_t& path) {
    const fd_handle_t file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat found;
    if (!file.is_valid() || fstat(file.fd(), &found) != 0 || !S_ISREG(found.st_mode) ||
        found.st_uid != user || found.st_size > max_file_size)
        return {};
    std::string text(found.st_size, '\0');
    if (read_fully(file.fd(), {reinterpret_cast<uint8_t*>(text.data()), text.size()}) < text.size())
        return {};
    return text;
}

struct old_config_t {
    string_t directory;
    string_t service, system; // what the files hold
};

std::optional<old_config_t> read_old_config(uint32_t user, const string_t& home) {
    const string_t directory = own_dir(home);
    const auto service = read_file_of(user, path_join(directory, "service.conf"));
    const auto system = read_file_of(user, path_join(directory, "system.conf"));
    return service && system ? std::optional(old_config_t{directory, *service, *system}) : std::nullopt;
}

std::optional<old_config_t> find_old_config(const std::optional<user_account_t>& desktop_user) {
    auto found = desktop_user ? read_old_config(desktop_user->user_id, desktop_user->home) : std::nullopt;
    if (found)
        return found;
    for (const string_t& name : dir_list("/home")) {
        const string_t home = path_join("/home", name);
        struct stat owner;
        if (name.starts_with(".") || stat(home.c_str(), &owner) != 0)
            continue;
        auto config = read_old_config(owner.st_uid, home);
        if (config && found) {
            log_write_l6(log_source,
                         "%S and %S hold old settings: none are taken",
                         found->directory,
                         config->directory);
            return {};
        }
        if (config)
            found = std::move(config);
    }
    return found;
}

} // namespace

void take_over_old_config(const std::optional<user_account_t>& desktop_user, const string_t& directory) {
    const auto old = find_old_config(desktop_user);
    if (!old) {
        log_write_l6(log_source, "There are no old settings to take over");
        return;
    }
    log_write_l6(log_source, "Taking over the settings of %S", old->directory);
    const auto copy = [&](const char* name, uint32_t mode, const string_t& text) {
        const fs_error_t error =
            file_update(path_join(directory, name), mode, [&](const string_t&) { return text; });
        if (error != io_ok)
            log_write_l4(log_source, "%s can't be taken over: %s", name, io_result_name(error));
    };
    copy("service.conf", 0600, old->service);
    copy("system.conf", 0644, old->system);
}

} // namespace base
