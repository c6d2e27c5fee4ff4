#include "net/network_tables.h"

#include <gtest/gtest.h>

#include <string>

#include "base/bytes/encodings.h"
#include "net/test_network.h"

namespace vorlix {
namespace {

TEST(network_tables, tell_the_gateways_of_routes) {
    const std::string header = "Iface\tDestination\tGateway \tFlags\tRefCnt\tUse\tMetric\tMask\n";
    const struct {
        const char* line;
        ipv4_t gateway;
    } cases[] = {
        {"eth0\t00000000\t0101A8C0\t0003\t0\t0\t100\t00000000\t0\t0\t0     ", {192, 168, 1, 1}},
        {"eth0\t0000000A\tfe01a8c0\t7", {192, 168, 1, 254}},
        {"eth0\t00000000\t0101A8C0\t0001\t0", {}}, // through no gateway
        {"eth0\t00000000\t0101A8C0\t0002\t0", {}}, // down
        {"eth0\t00000000\t00000000\t0003\t0", {}},
        {"eth0\t00000000\t0101A8CX\t0003\t0", {}},
        {"eth0\t00000000\t-101A8C0\t0003\t0", {}},
        {"eth0\t00000000\t0101A8C0", {}},
    };
    std::string all = header;
    std::vector<ipv4_t> gateways;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.line);
        const std::vector<ipv4_t> expected(c.gateway.is_zero() ? 0 : 1, c.gateway);
        EXPECT_EQ(route_table_gateways(header + c.line), expected);
        all += c.line + std::string("\n\n");
        gateways.insert(gateways.end(), expected.begin(), expected.end());
    }
    EXPECT_EQ(route_table_gateways(all), gateways);
    EXPECT_TRUE(route_table_gateways(cases[0].line).empty()); // it stands for the header
    EXPECT_TRUE(route_table_gateways("").empty());
}

TEST(network_tables, tell_the_hardware_address_of_a_neighbour) {
    const struct {
        const char *lines, *found;
    } cases[] = {
        {"10.0.0.1  0x1  0x2  00:11:22:aa:BB:ff  *  eth0", "00:11:22:aa:bb:ff"},
        {"10.0.0.1  0x1  2  00:11:22:33:44:0ff", "00:11:22:33:44:ff"},
        {"10.0.0.1  0x1  0x6  aa::bb:cc:dd:ee:ff", "aa:bb:cc:dd:ee:ff"},
        {"10.0.0.1  0x1  0x0  00:00:00:00:00:01\n10.0.0.1  0x1  0x2  00:00:00:00:00:02\n"
         "10.0.0.1  0x1  0x2  00:00:00:00:00:03",
         "00:00:00:00:00:02"},
        {"10.0.0.10  0x1  0x2  00:11:22:33:44:55", nullptr},
        {"10.0.0.1  0x1  0x2  00:11:22:33:44", nullptr},
        {"10.0.0.1  0x1  0x2  00:11:22:33:44:100", nullptr},
        {"10.0.0.1  0x1  0x2  00:11:22:33:44:5g", nullptr},
        {"10.0.0.1  0x1  0x2", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.lines);
        mac_address_t hardware;
        const bool is_found = arp_table_find(
            std::string("IP address  HW type  Flags  HW address\n") + c.lines, {10, 0, 0, 1}, hardware);
        EXPECT_EQ(is_found, c.found != nullptr);
        EXPECT_EQ(hardware.to_string(), c.found ? c.found : "00:00:00:00:00:00");
    }
}

// A default route and another one through a gateway that is the neighbour on one of two interfaces.
TEST(network_tables, lead_to_the_records_of_the_local_network) {
    const std::string commands =
        "&& ip link add lan type veth peer name far1 && ip link add other type veth peer name far2 &&"
        "ip address add 192.168.1.10/24 dev lan && ip address add 10.0.0.1/8 dev other &&"
        "ip link set far1 up && ip link set lan up && ip link set other up &&"
        "ip neighbour add 192.168.1.1 lladdr 00:11:22:33:44:55 dev lan &&"
        "ip route add default via 192.168.1.1 && ip route add 172.16.0.0/12 via 192.168.1.1 &&"
        "ip route add 172.32.0.0/12 via 10.0.0.2"; // whose hardware address isn't known
    run_in_network("192.168.1.53", commands, [] {
        const struct {
            const char *digest, *item;
        } expected[] = {
            // of c0a80101 001122334455, and the same followed by c0a80100 18 c0a80135
            {"cca8acf5dcf5b298aa24eb84d4c06e8a34875a55", "(null)"},
            {"5ed9c22d75a0523f15fb6220d42abf8c680f9b2e", "cca8acf5dcf5b298aa24eb84d4c06e8a34875a55"},
        };
        array_t<network_record_t> records;
        route_table_scan(records);
        ASSERT_EQ(records.count(), 4u);
        for (uint32_t i = 0; i < 4; ++i) {
            const network_record_t& record = records.at(i);
            EXPECT_EQ(blob_to_hex(record.digest), expected[i % 2].digest);
            EXPECT_EQ(blob_to_hex(record.item), expected[i % 2].item);
            EXPECT_EQ(record.gateway_maker, (std::array<uint8_t, 3>{0x00, 0x11, 0x22}));
        }
    });
}

TEST(network_identity, needs_a_name_server) {
    run_in_network(
        "0.0.0.0", "&& ip link add lan type veth peer name far1 && ip address add 10.0.0.1/8 dev lan", [] {
            array_t<network_record_t> records;
            network_identity_collect(records, {}, {10, 0, 0, 2}, {});
            EXPECT_TRUE(records.is_empty());
            base::write_file("/etc/resolv.conf", "nameserver ::1\nnameserver 0.0.0.0\nnameserver 10.0.0.3");
            network_identity_collect(records, {}, {10, 0, 0, 2}, {});
            network_identity_collect(records, {}, {11, 0, 0, 2}, {}); // in no subnet
            EXPECT_EQ(records.count(), 1u);
        });
}

TEST(network_identity, has_a_text_that_changes_each_week) {
    const auto text_at = [](int minutes) {
        const array_t<network_record_t> records = {{blob_t(bytes_of("ab"))},
                                                   {blob_t(bytes_of({"\5\0\0\0", 4}))}};
        const std::chrono::system_clock::time_point moment{std::chrono::minutes(minutes)};
        return minutes < 0 ? network_identity_text(records) : network_identity_text(records, moment);
    };
    constexpr int week = 7 * 24 * 60;
    EXPECT_EQ(text_at(-1), "7dd927a5ff6f5a9d8e362fa5620d997d79747d20");
    EXPECT_EQ(text_at(0), "b921b34b86514105ca9f45e1b25b40701d43bdff");
    EXPECT_EQ(text_at(week - 6), text_at(0));
    EXPECT_EQ(text_at(week - 5), "c2e1c92b037dcd5f6dcc35a7ce1a7c5bc689c291");
    EXPECT_EQ(text_at(2 * week - 6), text_at(week - 5));
}

} // namespace
} // namespace vorlix
