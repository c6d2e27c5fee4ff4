#include "config/config_upgrade.h"

namespace base {

namespace {

constexpr const char* log_source = "config_upgrade";

// One switch started recordings by themselves. Now each direction has its own, and the administrator too.
void split_recording_autostart(config_store_t& store, layer_id_t layer, char_view_t key,
                               char_view_t direction) {
    constexpr char_view_t common = "kl.recording.auto_start";
    if (store.has_writable_value(key) ||
        (!store.has_writable_value(common) && !store.has_writable_value(direction)))
        return;
    const auto starts = store.read_bool(common), records = store.read_bool(direction);
    if (starts && records)
        store.write(layer, key, *starts && *records ? "1" : "0");
    else
        log_write_l4(log_source, "%S or %S is neither true nor false", common, direction);
}

// Before, the default profile also decided what the clipboard of this computer's own windows gives away.
void upgrade_clipboard_policy(config_store_t& store, const profile_upgrade_t& profiles) {
    constexpr char_view_t version_key = "kl.security.frontend_clipboard_version";
    const auto version = store.read_uint32(version_key);
    if (!version)
        log_write_l4(log_source, "%S is no number", version_key);
    if (version != 0u)
        return;
    const auto derive = [&](char_view_t key, bool is_granted) {
        // What an administrator or a custom build has said before the first start stays.
        const auto known = store.read(key);
        if (!known || known->layer == layer_id_t::defaults)
            store.write(layer_id_t::system, key, is_granted ? "1" : "0");
    };
    if (const auto granted = profiles.default_clipboard(store)) {
        derive("kl.security.frontend_clipboard", granted->text);
        derive("kl.security.frontend_clipboard_files", granted->files);
    }
    store.write(layer_id_t::system, version_key, "1");
}

// Where administrators write it, every user can read it.
void hide_proxy_password(config_store_t& store) {
    for (const char* const key : {"kl.vorlix.proxy.pass", "kl.vorlix.proxy.pass_plain"}) {
        const auto shown = store.read(key, layer_id_t::system);
        if (shown && !shown->text.is_empty() && store.write(layer_id_t::service, key, shown->text) &&
            store.save(layer_id_t::service))
            store.write(layer_id_t::system, key, "");
    }
}

} // namespace

void config_upgrade(config_store_t& store, const array_t<layer_id_t>& written,
                    const profile_upgrade_t& profiles) {
    const bool user = written.contains(layer_id_t::user);
    const bool system = written.contains(layer_id_t::system);
    const bool service = written.contains(layer_id_t::service);
    if (user) {
        split_recording_autostart(
            store, layer_id_t::user, "kl.recording.auto_start.incoming", "kl.recording.incoming");
        split_recording_autostart(
            store, layer_id_t::user, "kl.recording.auto_start.outgoing", "kl.recording.outgoing");
    }
    if (user && system)
        split_recording_autostart(
            store, layer_id_t::system, "kl.recording.auto_start.incoming.admin", "kl.recording.incoming");
    if (service && system) {
        hide_proxy_password(store);
        profiles.resave(store);
    }
    if (system)
        upgrade_clipboard_policy(store, profiles);
}

} // namespace base
