#pragma once

#include <optional>
#include <vector>

#include "net/network_tables.h"

namespace app {

// Which addresses a VPN may have on this computer. They come from the other one, and root gives them to an
// interface: so they are private, and in no network that this computer uses. Else a VPN would take the
// traffic that is meant for others.
class vpn_addresses_t {
public:
    vpn_addresses_t(std::vector<vorlix::network_t> used, ipv4_t netmask);

    bool is_netmask_valid() const { return is_netmask_valid_; }
    bool is_pair_free(ipv4_t one, ipv4_t other) const;
    // The first address, from this one on, that is free together with the next one.
    std::optional<ipv4_t> find(ipv4_t start) const;

private:
    const vorlix::network_t* taken_by(uint32_t address) const; // null where its network is free

    const std::vector<vorlix::network_t> used_;
    const uint32_t netmask_;
    bool is_netmask_valid_;
};

// Those of its interfaces, those to which its routes lead, and its name servers.
std::vector<vorlix::network_t> networks_in_use();

} // namespace app
