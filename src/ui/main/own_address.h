#pragma once

#include "session/service_records.h"

namespace app {

// How others reach this computer, as the user reads it to them.
struct own_address_t {
    string_t address; // "" while there is none
    string_t help;    // what it is good for, or why it isn't

    friend bool operator==(const own_address_t&, const own_address_t&) = default;
};

// The state is what the service has told last; null, when there is none.
own_address_t find_own_address(const config_store_t& settings, const ipc::network_state_t* state);
bool names_relay(const config_store_t& settings); // else computers are called directly
string_array_t own_address_keys();                // of the settings that it reads

// From which this computer calls others. Not set without a network.
ipv4_t own_network_address();

} // namespace app
