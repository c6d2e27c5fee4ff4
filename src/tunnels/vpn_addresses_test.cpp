#include "tunnels/vpn_addresses.h"

#include <gtest/gtest.h>

#include "net/test_network.h"

namespace app {
namespace {

ipv4_t at(const char* text) {
    ipv4_t address;
    EXPECT_TRUE(ipv4_parse_strict(text, address));
    return address;
}

TEST(vpn_addresses, come_in_free_private_pairs) {
    const std::vector<vorlix::network_t> used = {{at("10.0.0.5"), at("255.255.255.0")},
                                                 {at("10.0.1.9"), at("255.255.255.252")},
                                                 {at("192.168.255.1"), at("255.255.255.0")},
                                                 {at("172.16.0.1"), at("255.255.255.255")}};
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
        const vpn_addresses_t addresses(used, at(netmask));
        const auto found = addresses.find(at(start));
        EXPECT_EQ(found ? found->to_string() : "none", expected ? expected : "none")
            << start << " " << netmask;
    }
}

TEST(vpn_addresses, take_no_network_that_is_used) {
    const std::string commands =
        "&& ip link add lan type veth peer name far && ip address add 10.0.0.9/24 dev lan &&"
        "ip link set far up && ip link set lan up && ip route add default via 10.0.0.1 &&"
        "ip route add 10.1.0.0/16 via 10.0.0.2 && ip route add 10.0.0.0/8 via 10.0.0.3";
    vorlix::run_in_network("10.2.0.53", commands, [] {
        const vpn_addresses_t addresses(networks_in_use(), at("255.255.255.252"));
        const auto is_free = [&](const char* address) {
            return addresses.is_pair_free(at(address), ipv4_t(at(address).value() + 1));
        };
        EXPECT_FALSE(is_free("10.0.0.1"));
        EXPECT_FALSE(is_free("10.1.7.1")); // behind a router
        EXPECT_FALSE(is_free("10.2.0.53"));
        EXPECT_TRUE(is_free("10.2.0.57"));
    });
}

} // namespace
} // namespace app
