#include "security/profile_upgrade.h"

#include "base/bytes/encodings.h"
#include "security/permission_profiles.h"
#include "security/profile_settings.h"

namespace app {

namespace {

constexpr const char* log_source = "profile_upgrade";

void derive(config_store_t& store, layer_id_t target, layer_id_t source) {
    for (const legacy_profile_t& legacy : legacy_profiles) {
        for (const permission_id_t permission : all_permissions) {
            const string_t key = string_format("%S%S", legacy.prefix, permission_legacy_key(permission));
            const auto old = store.read(key, source);
            if (!old)
                continue;
            bool is_granted = false; // where the old value makes no sense
            if (!string_parse_bool(old->text, is_granted))
                log_write_l4(log_source, "%S is neither true nor false", key);
            store.put(target, permission_setting(legacy.id, permission), is_granted ? "1" : "0");
        }
    }
}

// A hash in system.conf is newer than the one that went to service.conf.
void hide_password_hash(config_store_t& store, const password_keys_t& keys) {
    const bool is_shown = !store.read_text(keys.hash, layer_id_t::system).is_empty();
    const layer_id_t layer = is_shown ? layer_id_t::system : layer_id_t::service;
    const string_t hash = store.read_text(keys.hash, layer);
    if (blob_from_hex(hash).is_set())
        password_store(store, keys, {hash, store.read_text(keys.salt, layer)});
    else if (hash == secret_mark && store.read_text(keys.hash, layer_id_t::service).is_empty())
        store.write(layer_id_t::system, keys.hash, ""); // the file has come without the secrets
}

// Older versions, and administrators who write the file by hand, leave hashes in system.conf, where every
// user of this computer can read them.
void hide_password_hashes(config_store_t& store) {
    for (const config_entry_t& entry : store.list_keys(profile_setting(""))) {
        if (entry.name.ends_with("pwd")) {
            const char_view_t owner = view_without_last(entry.name.view(), 3);
            hide_password_hash(store, {profile_setting(entry.name), profile_setting(owner) + "salt"});
        }
    }
    hide_password_hash(store, access_password_keys);
}

void upgrade(config_store_t& store) {
    const config_batch_t batch(store);
    hide_password_hashes(store);

    const string_t version_key = profile_setting("version");
    const auto version = store.read_uint32(version_key);
    if (!version)
        log_write_l4(log_source, "%S is no number", version_key);
    if (version != 0u)
        return;
    log_write_l6(log_source, "the permissions of older versions become those of profiles");
    derive(store, layer_id_t::system, layer_id_t::system);
    derive(store, layer_id_t::system, layer_id_t::service);
    for (const legacy_profile_t& legacy : legacy_profiles)
        store.write(layer_id_t::system, permission_setting(legacy.id, permission_id_t::sas), "1");
    store.write(layer_id_t::system, version_key, "1");
}

std::optional<profile_upgrade_t::clipboard_t> default_clipboard(config_store_t& store) {
    const permission_profiles_t profiles(store);
    if (!profiles.exists(profile_default))
        return {};
    try {
        const permission_profile_t profile = profiles.get(profile_default);
        const auto is_on = [&](permission_id_t id) { return profile.values[id] == permission_value_t::on; };
        return {{is_on(permission_id_t::clipboard), is_on(permission_id_t::clipboard_files)}};
    } catch (const strconv_exception_t& error) {
        log_write_l4(log_source, "the default profile can't be read: %S", error.message());
        return {};
    }
}

} // namespace

config_setup_t with_profiles(config_setup_t setup) {
    setup.derive_profiles = [](config_store_t& store, layer_id_t layer) { derive(store, layer, layer); };
    setup.profiles = {upgrade, default_clipboard};
    return setup;
}

} // namespace app
