#pragma once

#include "config/config_upgrade.h"
#include "config/resources.h"
#include "config/store.h"

namespace base {

// What a role of the program says about its settings:
//
//   role                                written            only read
//   service, and who administers it     system, service    -
//   frontend, backend, tray, windows    user               system
//   commands that ask the service       -                  system, service
//
// In a local installation all of it is the user's own, and written.
struct config_setup_t {
    array_t<layer_id_t> written = {}; // the files, by their layers
    array_t<layer_id_t> only_read = {};
    bool is_system_wide = false; // the installation, or the service itself

    // Derives the profiles' permissions from the older settings in a layer that was made from text.
    callable_t<void(config_store_t&, layer_id_t)> derive_profiles = {};
    profile_upgrade_t profiles = {};

    char_view_t fixed_settings = embedded_resource("fixed.txt"); // tests can switch features on
};

// Fills the store of a process at its start, before other threads use it. The directories have been found and
// the custom build's blobs set. Observers and files see the finished result only. What raises leaves a store
// that isn't to be used.
void config_init_layers(config_store_t& store, const config_setup_t& setup);

// A file that is missing or can't be read gives an empty layer.
void config_add_file_layer(config_store_t& store, layer_id_t id, bool is_read_only);

} // namespace base
