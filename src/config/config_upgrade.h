#pragma once

#include <optional>

#include "config/store.h"

namespace base {

// What the permission profiles do in it; they live in a layer above.
struct profile_upgrade_t {
    struct clipboard_t {
        bool text, files;
    };
    callable_t<void(config_store_t&)> resave;
    // What the default profile grants; nothing where there is no such profile.
    callable_t<std::optional<clipboard_t>(config_store_t&)> default_clipboard;
};

// Writes the settings that newer versions read from those that older ones wrote, which stay. A setting that
// is there already is left alone, so each is derived once. Start-up calls it with the layers of the files
// that this process writes, inside a batch. An old value that makes no sense is logged, and nothing derived
// from it.
void config_upgrade(config_store_t& store, const array_t<layer_id_t>& written,
                    const profile_upgrade_t& profiles);

} // namespace base
