#pragma once

#include <cstdint>
#include <optional>

#include "config/config_text.h"

namespace base {

// A file of settings that several processes and its user change. Saving writes only what this process has
// changed, into whatever the file holds by then, so nobody undoes the changes of somebody else.
class config_file_t {
public:
    // Gives a file that is there this mode. A read-only one is never changed.
    config_file_t(string_t path, uint32_t mode, bool is_read_only);

    bool is_read_only() const { return is_read_only_; }

    void change(char_view_t key, std::optional<string_t> value); // nothing erases the key
    bool has_unsaved_changes() const { return !changes_.empty(); }

    // Both return what the file holds, with the unsaved changes over it. A missing file is made, and empty.
    // Where the file can't be read or written they return nothing, and the changes are kept.
    std::optional<config_table_t> load() const;
    std::optional<config_table_t> save();

private:
    config_table_t with_changes(char_view_t text) const;

    log_source_t log_; // under the name of the file
    string_t path_;
    uint32_t mode_;
    bool is_read_only_;
    hash_table_t<string_t, std::optional<string_t>> changes_;
};

} // namespace base
