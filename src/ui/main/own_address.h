#pragma once

#include "session/viewer/session.h"
#include "ui/application.h"

namespace app {

// How others reach this computer, as the user reads it to them.
struct own_address_t {
    string_t address = {}; // "" while there is none
    string_t help = {};    // what it is good for, or why it isn't
    string_t other = {};   // a tooltip with the ID, which leads here as well as an alias

    friend bool operator==(const own_address_t&, const own_address_t&) = default;
};

own_address_t find_own_address(application_t& application);
bool names_relay(const config_store_t& settings); // else computers are called directly
bool is_own_address(application_t& application, const typed_address_t& called);
string_array_t own_address_keys();             // of the settings that it reads
bool offers_alias(application_t& application); // to who has none yet

// What is wrong with this computer, so that it can't call others.
enum class own_trouble_t {
    none,
    no_service,
    no_network,
    no_relay, // is named: only addresses in the local network can be called
};
own_trouble_t find_own_trouble(application_t& application);

} // namespace app
