/*
 * Checks the address types against fixed examples: reading and printing IPv4 text, private ranges
 * and subnets, the type that holds either an IPv4 or an IPv6 address, and the byte form of a
 * hardware address. Each test stands alone and needs no network, since everything is computed from
 * literals. The expectations pin down the edges: first and last addresses of a range, prefixes of
 * 0 and 32 bits, and what a parser leaves in its output when it refuses a text.
 */
#include "base/net/address.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(ipv4, reads_what_users_type_and_what_programs_write) {
    const ipv4_t address(192, 168, 0, 1);
    // The first octet is the most significant one: 192 is 0xC0, 168 is 0xA8.
    EXPECT_EQ(address.value(), 0xC0A80001u);
    const struct {
        const char* text;
        // Only the lenient parser takes "#" with hexadecimal digits (#C0 is 192) and stray dots.
        // Both must refuse 4294967297, which is 2^32 + 1 and would pass as 1 if an octet wrapped
        // round in 32 bits.
        bool typed, strict;
    } cases[] = {
        {"192.168.0.1", true, true},
        {"192.168.000.001", true, true},
        {"#C0.#a8.0.1", true, false},
        {"192..168.0.1.", true, false},
        {"192.168.#.1", true, false},
        {"192.168.1", false, false},
        {"192.168.0.1.0", false, false},
        {"192.168.0.256", false, false},
        {"192.168.0.4294967297", false, false},
        {"192.168.0.-1", false, false},
        {" 192.168.0.1", false, false},
        {"192.168.0.1a", false, false},
        {"#1G.1.1.1", false, false},
        {"", false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        ipv4_t typed, strict;
        EXPECT_EQ(ipv4_parse(c.text, typed), c.typed);
        EXPECT_EQ(typed.is_zero(), !c.typed);
        EXPECT_EQ(ipv4_parse_strict(c.text, strict), c.strict);
        EXPECT_EQ(strict.is_zero(), !c.strict);
    }
    EXPECT_EQ(address.to_string(), "192.168.0.1");
}

TEST(ipv4, knows_private_addresses) {
    for (const ipv4_t address :
         {ipv4_t(10, 20, 30, 40), {172, 16, 0, 0}, {172, 31, 255, 255}, {169, 254, 1, 1}, {192, 168, 255, 1}})
        EXPECT_TRUE(address.is_private()) << address.to_string().c_str();
    for (const ipv4_t address : {ipv4_t(172, 32, 0, 1), {172, 15, 0, 1}, {160, 0, 0, 1}, {11, 0, 0, 1}})
        EXPECT_FALSE(address.is_private()) << address.to_string().c_str();
}

TEST(ipv4, knows_its_place_in_a_subnet) {
    const ipv4_t netmask(255, 255, 255, 0);
    EXPECT_FALSE(ipv4_t(10, 1, 2, 0).is_host_address(netmask));
    EXPECT_TRUE(ipv4_t(10, 1, 2, 1).is_host_address(netmask));
    EXPECT_TRUE(ipv4_t(10, 1, 2, 254).is_host_address(netmask));
    EXPECT_FALSE(ipv4_t(10, 1, 2, 255).is_host_address(netmask));
    EXPECT_EQ(ipv4_t(10, 1, 2, 3).broadcast(netmask), ipv4_t(10, 1, 2, 255));

    const ipv4_subnet_t subnet({192, 168, 1, 77}, 24);
    EXPECT_EQ(subnet.to_string(), "192.168.1.0/24");
    EXPECT_TRUE(subnet.contains({192, 168, 1, 200}));
    EXPECT_FALSE(subnet.contains({192, 168, 2, 1}));
    // With a prefix of 0 no bit is compared, so every address is inside.
    EXPECT_EQ(ipv4_subnet_t({1, 2, 3, 4}, 0).to_string(), "0.0.0.0/0");
    EXPECT_TRUE(ipv4_subnet_t({1, 2, 3, 4}, 0).contains({200, 1, 1, 1}));
    EXPECT_FALSE(ipv4_subnet_t({1, 2, 3, 4}, 32).contains({1, 2, 3, 5}));
}

TEST(ip_address, holds_either_kind) {
    const ipv6_t documentation{{0x20, 0x01, 0x0D, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
    const ip_address_t v4 = ipv4_t(10, 0, 0, 1), v6 = documentation;
    EXPECT_EQ(v4.to_string(), "10.0.0.1");
    EXPECT_EQ(v6.to_string(), "2001:db8:0:0:0:0:0:1");
    EXPECT_EQ(v4.bytes().size(), 4u);
    EXPECT_EQ(v6.bytes().size(), 16u);
    EXPECT_EQ(v4, ipv4_t(10, 0, 0, 1));
    EXPECT_NE(v4, v6);
    // Both are all zeros and still differ: the kind takes part in the comparison.
    EXPECT_NE(ip_address_t(ipv4_t()), ip_address_t(ipv6_t()));
    EXPECT_TRUE(ip_address_t(ipv6_t()).is_zero());
    EXPECT_TRUE(v4.is_private());
    EXPECT_FALSE(v6.is_private());
    // 0xFD lies in fc00::/7, the unique local addresses.
    EXPECT_TRUE(ip_address_t(ipv6_t{{0xFD}}).is_private());
}

TEST(mac_address, travels_as_its_six_bytes) {
    const mac_address_t address{{0x00, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E}};
    EXPECT_EQ(address.to_string(), "00:1a:2b:3c:4d:5e");
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    address.write(writer);
    EXPECT_EQ(fifo.size(), 6u);
    byte_reader_be_t reader(fifo);
    mac_address_t received;
    received.read(reader);
    EXPECT_EQ(received, address);
}

} // namespace
} // namespace base
