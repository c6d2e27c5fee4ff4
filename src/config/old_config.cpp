#include "config/old_config.h"

#include <fcntl.h>
#include <grp.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>

#include "base/errors/log.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/files/file_update.h"
#include "base/files/paths.h"
#include "config/app_paths.h"
#include "config/config_text.h"

namespace base {

namespace {

constexpr const char* log_source = "old_config";
constexpr off_t max_file_size = 16 << 20;

// Whoever writes these settings may do all that root does: they hold passwords for the whole computer. So
// they only count from a user who can become root anyway.
bool can_become_root(const user_account_t& user) {
    return user.user_id == 0 || std::ranges::any_of(groups_of(user), [](gid_t id) {
               const group* const found = getgrgid(id);
               const char_view_t name = found ? found->gr_name : "";
               return name == "sudo" || name == "wheel" || name == "admin";
           });
}

// What root runs and whom it trusts for that is set by an administrator in the computer's own files. A
// program that runs as his user can write those in his home, and isn't he.
constexpr char_view_t never_taken[] = {"kl.vorlix.update_key",
                                       "kl.security.update_channel",
                                       "kl.vorlix.ca_certs",
                                       "kl.vorlix.svr_ciphers", // some ask for no certificate
                                       "kl.vorlix.cli_ciphers",
                                       "kl.vxcl.", // a managing party's values, which rank above all others
                                       "kl.session.tcp_tunneling.script."};

string_t without_what_root_trusts(const string_t& text) {
    config_table_t table = config_parse_text(text, log_source);
    string_array_t dropped;
    for (const auto& [key, value] : table) {
        // Not only at its beginning: the next reader takes a byte order mark away.
        if (std::ranges::any_of(never_taken,
                                [&](char_view_t part) { return key.find(part) != string_t::not_found; }))
            dropped.push(key);
    }
    for (const string_t& key : dropped) {
        log_write_l6(log_source, "%S isn't taken over: only the administrator sets it", key);
        table.erase(key);
    }
    return config_format_text(table);
}

// Users can put a link or anything else in the place of their files and folders, at any time. So root takes
// only what it has looked at after opening it: this user's own, which nobody else can write.
fd_handle_t open_own(uint32_t user, int folder, const string_t& name, int flags) {
    fd_handle_t opened(openat(folder, name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | flags));
    struct stat found;
    if (!opened.is_valid() || fstat(opened.fd(), &found) != 0 || found.st_uid != user ||
        (found.st_mode & (S_IWGRP | S_IWOTH)))
        return fd_handle_t();
    return opened;
}

std::optional<string_t> read_own(uint32_t user, int folder, const char* name) {
    const fd_handle_t file = open_own(user, folder, name, O_NOFOLLOW);
    struct stat found;
    if (!file.is_valid() || fstat(file.fd(), &found) != 0 || !S_ISREG(found.st_mode) ||
        found.st_size > max_file_size)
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

std::optional<old_config_t> read_old_config(const user_account_t& user, const string_t& home) {
    const string_t directory = own_dir(home);
    const fd_handle_t own_home = open_own(user.user_id, AT_FDCWD, home, O_DIRECTORY);
    const fd_handle_t folder =
        open_own(user.user_id, own_home.fd(), path_file_name(directory), O_DIRECTORY | O_NOFOLLOW);
    const auto service = read_own(user.user_id, folder.fd(), "service.conf");
    const auto system = read_own(user.user_id, folder.fd(), "system.conf");
    if (!service || !system) {
        log_write_l6(log_source, "%S has no settings that are %S's alone", directory, user.name);
        return {};
    }
    if (!can_become_root(user)) {
        log_write_l6(log_source, "%S isn't taken over: %S can't become root", directory, user.name);
        return {};
    }
    return old_config_t{directory, without_what_root_trusts(*service), without_what_root_trusts(*system)};
}

std::optional<old_config_t> find_old_config(const std::optional<user_account_t>& desktop_user) {
    auto found = desktop_user ? read_old_config(*desktop_user, desktop_user->home) : std::nullopt;
    if (found)
        return found;
    for (const string_t& name : dir_list("/home")) {
        const string_t home = path_join("/home", name);
        struct stat status;
        if (name.starts_with(".") || stat(home.c_str(), &status) != 0)
            continue;
        // A file system that a user has mounted there can name any owner.
        const auto owner = find_user(status.st_uid);
        std::error_code is_gone;
        const bool is_own = owner && std::filesystem::equivalent(owner->home.c_str(), home.c_str(), is_gone);
        auto config = is_own ? read_old_config(*owner, home) : std::nullopt;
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
