#include "config/setup.h"

#include <algorithm>

#include "base/files/directories.h"
#include "config/custom_build.h"

namespace base {

namespace {

constexpr const char* log_source = "config_setup";

constexpr struct {
    layer_id_t id;
    const char* name;
    string_t (*path)(char_view_t, char_view_t);
    uint32_t mode;
} files[] = {
    {layer_id_t::user, "user.conf", user_config_path, 0600},
    {layer_id_t::system, "system.conf", system_config_path, 0644},
    {layer_id_t::service, "service.conf", system_config_path, 0600},
};

void apply_trace_level(const config_store_t& store) {
    if (const uint32_t level = store.read_uint32("kl.trace.level").value_or(0)) {
        log_write_l6(log_source, "trace level %u", level);
        log_set_threshold(level);
    }
}

} // namespace

void config_init_layers(config_store_t& store, const config_setup_t& setup) {
    const config_batch_t batch(store);

    const string_t defaults = string_t(embedded_resource("defaults.txt")) + embedded_resource("network.txt");
    const struct {
        layer_id_t id;
        std::optional<char_view_t> text;
    } texts[] = {
        {layer_id_t::defaults, defaults},
        {layer_id_t::fixed, setup.fixed_settings},
        {layer_id_t::interactive_access,
         setup.is_system_wide ? std::optional("kl.security.interactive_access=0\n") : std::nullopt},
        {layer_id_t::custom_defaults, find_builtin_blob("custom_defaults")},
        {layer_id_t::custom_overrides, find_builtin_blob("custom_overrides")},
    };
    for (const auto& [id, text] : texts) {
        if (!text)
            continue;
        if (id == layer_id_t::custom_defaults || id == layer_id_t::custom_overrides)
            log_write_l6(log_source, "the custom build brings layer %u", id);
        store.add_text_layer(id, *text);
    }
    for (const layer_id_t id : setup.written)
        config_add_file_layer(store, id, false);
    for (const layer_id_t id : setup.only_read)
        config_add_file_layer(store, id, setup.is_system_wide); // else it is the user's own

    apply_trace_level(store);

    for (const auto& [id, text] : texts) {
        if (text && setup.derive_profiles)
            setup.derive_profiles(store, id);
    }
    config_upgrade(store, setup.written, setup.profiles);
}

void config_add_file_layer(config_store_t& store, layer_id_t id, bool is_read_only) {
    const auto file =
        std::find_if(std::begin(files), std::end(files), [&](const auto& f) { return f.id == id; });
    if (file == std::end(files))
        throw invalid_argument_exception_t("id");
    store.add_file_layer(id, file->path(file->name, {}), file->mode, is_read_only);
}

} // namespace base
