#pragma once

#include <cstdint>

#include "base/containers/array.h"
#include "base/net/address.h"
#include "base/text/string.h"

namespace base {

// This computer, as its network sees it.

struct network_interface_t {
    int32_t index = 0; // the kernel's number of it
    ipv4_t address;
    mac_address_t hardware_address; // zero where it has none
    ipv4_t netmask{255, 255, 255, 255};
    string_t name;
    bool is_connected = false; // it is up, and has a cable or a station
};

// How the interfaces of this program's own VPN begin. Nobody is told of them: a session that moved to such an
// address would carry itself.
inline constexpr char vpn_interface_name[] = "kelvane";

// Every IPv4 address of every interface, down ones too, but not those of the loopback and of our own VPN. An
// interface with several addresses is there several times. False, logged, and the list as it was where the
// system doesn't tell.
bool network_interfaces_enumerate(array_t<network_interface_t>& out);

// At which others in the local network find this computer. Not set without a network.
ipv4_t own_network_address();
bool has_ipv6_network(); // some have nothing else, and lead to the relay all the same

string_t host_name_short(); // up to the first "."

// "my-pc@kl": the short name and the product's prefix, in lower case. The name is left out unless it is made
// of ASCII letters, digits, "-" and "_".
string_t host_identity();

} // namespace base
