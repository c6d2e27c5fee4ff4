#include "tunnels/vpn_addresses.h"

#include <gtest/gtest.h>

namespace app {
namespace {

ipv4_t at(const char* text) {
    ipv4_t address;
    EXPECT_TRUE(ipv4_parse_strict(text, address));
    return address;
}

network_interface_t interface(const char* address, const char* netmask) {
    network_interface_t made;
    made.address = at(address);
    made.netmask = at(netmask);
    return made;
}

TEST(vpn_addresses, come_in_free_private_pairs) {
    list_t<network_interface_t> interfaces;
    interfaces.append(interface("10.0.0.5", "255.255.255.0"));
    interfaces.append(interface("10.0.1.9", "255.255.255.252"));
    interfaces.append(interface("192.168.255.1", "255.255.255.0"));
    interfaces.append(interface("172.16.0.1", "255.255.255.255"));
    const struct {
        const char *start, *netmask, *found;
    } cases[] = {
        {"172.18.0.0", "255.255.255.252", "172.18.0.1"},
        {"172.18.0.2", "255.255.255.252", "172.18.0.5"}, // the next one is the broadcast address
        {"172.18.0.77", "255.255.255.0", "172.18.0.77"},
        {"172.18.0.254", "255.255.255.0", "172.18.1.1"},
        {"10.0.0.1", "255.255.255.252", "10.0.1.1"},
        {"10.0.1.8", "255.255.255.252", "10.0.1.13"},
        {"10.0.0.0", "255.255.0.0", "10.1.0.1"}, // which would contain another network
        {"172.16.0.0", "255.255.255.252", "172.16.0.5"},
        {"100.64.0.0", "255.255.255.252", "100.64.0.1"},
        {"192.168.255.0", "255.255.255.252", nullptr}, // behind it nothing is private
        {"8.8.8.0", "255.255.255.252", nullptr},
        {"127.0.0.0", "255.255.255.252", nullptr},
        {"255.255.255.255", "255.255.255.252", nullptr},
        {"172.18.0.0", "255.0.0.0", nullptr},
        {"172.18.0.0", "255.255.0.252", nullptr},
        {"172.18.0.0", "255.255.255.254", nullptr},
        {"172.18.0.0", "0.0.0.0", nullptr},
    };
    for (const auto& [start, netmask, expected] : cases) {
        const vpn_addresses_t addresses(interfaces, at(netmask));
        const auto found = addresses.find(at(start));
        EXPECT_EQ(found ? found->to_string() : "none", expected ? expected : "none")
            << start << " " << netmask;
    }
}

} // namespace
} // namespace app
