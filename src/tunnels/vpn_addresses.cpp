#include "tunnels/vpn_addresses.h"

#include <algorithm>
#include <fstream>
#include <string>

#include "base/net/host.h"

namespace app {

namespace {

constexpr uint32_t shortest_netmask = 0xFFFF0000, longest_netmask = 0xFFFFFFFC; // with room for two

constexpr ipv4_subnet_t private_networks[] = {{ipv4_t(10, 0, 0, 0), 8},
                                              {ipv4_t(172, 16, 0, 0), 12},
                                              {ipv4_t(192, 168, 0, 0), 16},
                                              {ipv4_t(100, 64, 0, 0), 10}};

} // namespace

vpn_addresses_t::vpn_addresses_t(std::vector<vorlix::network_t> used, ipv4_t netmask)
    : used_(std::move(used)), netmask_(netmask.value()) {
    const uint32_t hosts = ~netmask_;
    is_netmask_valid_ =
        (hosts & (hosts + 1)) == 0 && netmask_ >= shortest_netmask && netmask_ <= longest_netmask;
}

const vorlix::network_t* vpn_addresses_t::taken_by(uint32_t address) const {
    const auto found = std::ranges::find_if(used_, [&](const vorlix::network_t& other) {
        // One contains the other.
        return ((address ^ other.address.value()) & netmask_ & other.netmask.value()) == 0;
    });
    return found == used_.end() ? nullptr : &*found;
}

bool vpn_addresses_t::is_pair_free(ipv4_t one, ipv4_t other) const {
    const ipv4_t netmask(netmask_);
    return is_netmask_valid_ && one != other && ((one.value() ^ other.value()) & netmask_) == 0 &&
           one.is_host_address(netmask) && other.is_host_address(netmask) &&
           std::ranges::any_of(private_networks,
                               [&](const auto& network) { return network.contains(one); }) &&
           !taken_by(one.value());
}

std::optional<ipv4_t> vpn_addresses_t::find(ipv4_t start) const {
    if (!is_netmask_valid_)
        return {};
    uint64_t address = start.value();
    if ((address & ~netmask_) == 0)
        ++address;
    // Each step passes one of the networks, or the rest of one's own.
    for (size_t steps = 0; steps <= used_.size() + 1 && address < UINT32_MAX; ++steps) {
        const ipv4_t found(static_cast<uint32_t>(address));
        if (is_pair_free(found, ipv4_t(found.value() + 1)))
            return found;
        const vorlix::network_t* const other = taken_by(found.value());
        address = (address | ~(other ? netmask_ & other->netmask.value() : netmask_)) + 2;
    }
    return {};
}

std::vector<vorlix::network_t> networks_in_use() {
    std::vector<vorlix::network_t> used;
    array_t<network_interface_t> interfaces;
    network_interfaces_enumerate(interfaces);
    for (const network_interface_t& interface : interfaces) {
        if (!interface.address.is_zero())
            used.push_back({interface.address, interface.netmask});
    }

    // Wider routes say as little as the default one: some companies have one for all private addresses.
    for (const vorlix::network_t& network : vorlix::route_table_networks()) {
        if (network.netmask.value() >= shortest_netmask)
            used.push_back(network);
    }

    // The second one has them where the first names a service of this computer.
    for (const char* const path : {"/etc/resolv.conf", "/run/systemd/resolve/resolv.conf"}) {
        std::ifstream file(path);
        for (std::string word; file >> word;) {
            ipv4_t server;
            if (word == "nameserver" && file >> word && ipv4_parse_strict(word, server))
                used.push_back({server, ipv4_t(UINT32_MAX)});
        }
    }
    return used;
}

} // namespace app
