#pragma once

#include "base/names.h"
#include "config/store.h"
#include "feature/records.h"

namespace app {

// How the user of this computer shows himself to others: under his account's name and picture, or those that
// he has chosen for them.

string_t local_identity_name(const config_store_t& settings);

// A PNG, small enough for a first record. None where he has no picture, or shows none: the others see a
// drawing then. It reads files.
blob_t local_identity_picture(const config_store_t& settings);

// Both, with the address under which the relay knows this computer.
local::person_t local_identity(const config_store_t& settings);

} // namespace app
