#pragma once

#include <vector>

#include "net/network_identity.h"

namespace vorlix {

// Finds out on which networks this computer is, from the kernel's tables of routes and neighbours.

struct network_t {
    ipv4_t address, netmask;
};
std::vector<network_t> route_table_networks(); // to which routes lead, the default one's too

// Appends the records of every gateway to which a route leads, once for each of its routes.
void route_table_scan(array_t<network_record_t>& out);

// Appends those of one gateway, its own first; none when its hardware address isn't known.
void arp_table_lookup(array_t<network_record_t>& out, ipv4_t gateway);

// The same tables as texts. Lines that make no sense are left out.
std::vector<ipv4_t> route_table_gateways(char_view_t table);
bool arp_table_find(char_view_t table, ipv4_t address, mac_address_t& out);

} // namespace vorlix
