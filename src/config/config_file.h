#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/containers/callable.h"
#include "config/config_text.h"

namespace base {

// What becomes of one value: the call gets what the file holds, nothing where it hasn't the key, and returns
// what it shall hold.
struct config_change_t {
    string_t key;
    callable_t<std::optional<string_t>(const std::optional<string_t>&)> edit;
};
void config_apply(config_table_t& table, std::span<const config_change_t> changes); // in their order

// A file of settings that several processes and its user change. Saving changes what the file holds by then,
// so nobody undoes the changes of somebody else.
class config_file_t {
public:
    // Gives a file that is there this mode. A read-only one is never changed.
    config_file_t(string_t path, uint32_t mode, bool is_read_only);

    bool is_read_only() const { return is_read_only_; }

    // Both return nothing, and log it, where the file can't be read or written. A missing file is made, and
    // empty.
    std::optional<config_table_t> load() const;
    struct saved_t {
        config_table_t table; // what the file holds now
        bool is_new;          // false where it held all of it before
    };
    std::optional<saved_t> save(std::span<const config_change_t> changes) const;

private:
    log_source_t log_; // under the name of the file
    string_t path_;
    uint32_t mode_;
    bool is_read_only_;
};

} // namespace base
