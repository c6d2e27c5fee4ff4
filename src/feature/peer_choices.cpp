#include "feature/peer_choices.h"

namespace app {

peer_choices_t::peer_choices_t(config_store_t& store, callable_t<void()> on_change)
    : store_(store), on_change_(std::move(on_change)),
      is_remembered_(store, layer_id_t::user, "kl.session.remember_settings", on_change_) {}

void peer_choices_t::set_peer(string_t name) {
    std::vector<const char*> keys;
    {
        const std::lock_guard guard(mutex_);
        peer_ = name;
        keys = keys_;
    }
    if (is_remembered_.get() || name.is_empty())
        return;
    for (const char* const key : keys) {
        settings_map_t choices(store_, layer_id_t::user, key);
        if (choices.contains(name))
            choices.remove(name);
    }
}

} // namespace app
