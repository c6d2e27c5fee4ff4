#pragma once

#include <gio/gio.h>

#include <memory>

namespace app {

using settings_schema_t =
    std::unique_ptr<GSettingsSchema,
                    decltype([](GSettingsSchema* schema) { g_settings_schema_unref(schema); })>;

// What a desktop's settings of that name are. Null where it isn't installed: GLib would end the process that
// opens them all the same.
inline settings_schema_t find_settings_schema(const char* name) {
    GSettingsSchemaSource* const installed = g_settings_schema_source_get_default();
    return settings_schema_t(installed ? g_settings_schema_source_lookup(installed, name, TRUE) : nullptr);
}

} // namespace app
