#include "config/config_file.h"

#include <sys/stat.h>

#include <string>

#include "base/files/file.h"
#include "base/files/file_update.h"
#include "base/files/paths.h"

namespace base {

config_file_t::config_file_t(string_t path, uint32_t mode, bool is_read_only)
    : log_(path_file_name(path)), path_(std::move(path)), mode_(mode), is_read_only_(is_read_only) {
    if (!is_read_only_)
        chmod(path_.c_str(), mode_); // fails for a file that isn't there or isn't ours
}

void config_file_t::change(char_view_t key, std::optional<string_t> value) {
    changes_.insert_or_assign(key, std::move(value));
}

std::optional<config_table_t> config_file_t::load() const {
    file_t file(path_,
                file_access_t::read,
                is_read_only_ ? file_creation_t::never : file_creation_t::if_missing,
                mode_);
    if (is_read_only_ && file.last_error() == io_file_not_found)
        return with_changes({});

    std::string text(file.is_open() ? file.size() : 0, '\0');
    text.resize(file.read_exact({reinterpret_cast<uint8_t*>(text.data()), text.size()}));
    if (file.last_error() == io_ok)
        return with_changes(text);
    log_write_l5(log_, "%S can't be read: %s", path_, io_result_name(file.last_error()));
    return {};
}

std::optional<config_table_t> config_file_t::save() {
    config_table_t table;
    const fs_error_t error = file_update(path_, mode_, [&](const string_t& text) {
        table = with_changes(text);
        return config_format_text(table);
    });
    if (error != io_ok) {
        log_write_l4(log_, "%S can't be saved: %s", path_, io_result_name(error));
        return {};
    }
    changes_.clear();
    return table;
}

config_table_t config_file_t::with_changes(char_view_t text) const {
    config_table_t table = config_parse_text(text, log_);
    for (const auto& [key, value] : changes_) {
        if (value)
            table.insert_or_assign(key, *value);
        else
            table.erase(key);
    }
    return table;
}

} // namespace base
