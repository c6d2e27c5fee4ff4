#include "config/config_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "base/files/file_update.h"
#include "base/files/owner_rights.h"
#include "base/files/paths.h"
#include "base/threads/waitable.h"

namespace base {

void config_apply(config_table_t& table, std::span<const config_change_t> changes) {
    for (const auto& [key, edit] : changes) {
        const auto old = table.find(key);
        const auto value = edit(old == table.end() ? std::nullopt : std::optional(old->second));
        if (value)
            table.insert_or_assign(key, *value);
        else
            table.erase(key);
    }
}

config_file_t::config_file_t(string_t path, uint32_t mode, bool is_read_only)
    : log_(path_file_name(path)), path_(std::move(path)), mode_(mode), is_read_only_(is_read_only) {
    if (!is_read_only_) {
        const owner_rights_t rights(path_);
        chmod(path_.c_str(), mode_); // fails for a file that isn't there or isn't ours
    }
}

std::optional<config_table_t> config_file_t::load() const {
    string_t text;
    fs_error_t error = file_read_text(path_, text);
    if (error == io_file_not_found && is_read_only_)
        error = io_ok;
    if (error == io_file_not_found) {
        const owner_rights_t rights(path_);
        const fd_handle_t made(open(path_.c_str(), O_RDONLY | O_CREAT | O_NONBLOCK | O_CLOEXEC, mode_));
        if (made.is_valid())
            error = io_ok;
    }
    if (error == io_ok)
        return config_parse_text(text, log_);
    log_write_l5(log_, "%S can't be read: %s", path_, io_result_name(error));
    return {};
}

std::optional<config_file_t::saved_t> config_file_t::save(std::span<const config_change_t> changes) const {
    saved_t saved;
    const fs_error_t error = file_update(path_, mode_, [&](const string_t& text) {
        const config_table_t old = config_parse_text(text, log_);
        saved.table = old;
        config_apply(saved.table, changes);
        saved.is_new = saved.table != old;
        return saved.is_new ? config_format_text(saved.table) : text; // a user's comments stay
    });
    if (error == io_ok)
        return saved;
    log_write_l4(log_, "%S can't be saved: %s", path_, io_result_name(error));
    return {};
}

} // namespace base
