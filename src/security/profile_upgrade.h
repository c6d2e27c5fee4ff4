#pragma once

#include "base/names.h"
#include "config/setup.h"

namespace app {

// What the profiles add to the start of every process:
//
//   config_init_layers(store, with_profiles({.written = {layer_id_t::user}}));
//
// Permissions that older versions and custom builds keep in settings of their own become those of the default
// profile and of unattended access. In the files, the service does that once.
config_setup_t with_profiles(config_setup_t setup);

} // namespace app
