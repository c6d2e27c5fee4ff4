#include <gtest/gtest.h>
#include <sys/mman.h>

#include <atomic>
#include <fstream>

#include "base/net/host.h"
#include "link/lines.h"
#include "link/test_node.h"
#include "link/test_traffic.h"
#include "net/test_network.h"
#include "relay/test_relay.h"

namespace vorlix {
namespace {

// Two homes with a router each, and the internet between them, where a relay is:
//
//   anna ── her router ── relay ── his router ── ben
class homes_t {
public:
    // What the routers do with outgoing connections, and with packets that belong to none.
    homes_t(const std::string& masquerade, const std::string& strangers) {
        test_machine_t::join(anna, "192.168.1.2", her_router_, "192.168.1.1");
        test_machine_t::join(her_router_, "10.1.0.2", internet, "10.1.0.1");
        test_machine_t::join(internet, "10.2.0.1", his_router_, "10.2.0.2");
        test_machine_t::join(his_router_, "192.168.2.1", ben, "192.168.2.2");
        shell(internet, "sysctl -wq net.ipv4.ip_forward=1");
        shell(anna, "ip route add default via 192.168.1.1");
        shell(ben, "ip route add default via 192.168.2.1");
        for (const auto& [router, outside] :
             {std::pair(&her_router_, "10.1.0"), std::pair(&his_router_, "10.2.0")}) {
            const std::string own = std::string(outside) + ".2";
            shell(*router,
                  "sysctl -wq net.ipv4.ip_forward=1 && ip route add default via " + std::string(outside) +
                      ".1 && nft 'table ip router { chain out { type nat hook postrouting priority 100; "
                      "ip saddr 192.168.0.0/16 " +
                      masquerade + "; }; chain in { type filter hook input priority 0; ip daddr " + own +
                      " ct state new " + strangers + "; }; }'");
        }
        relay_.emplace(internet.run([] {
            relay_process_t relay("/tmp/relay", {"10.1.0.1:6568"});
            write_file("/tmp/settings.new", relay.settings());
            std::filesystem::rename("/tmp/settings.new", "/tmp/settings");
            pause();
        }));
        while (!std::filesystem::exists(internet.file("/tmp/settings")))
            usleep(10000);
        settings = read_file(internet.file("/tmp/settings"));
    }

    void stop_relay() { relay_.reset(); }
    // Between the homes, but not on the way to the relay.
    void lose_packets_above(uint32_t bytes) const {
        // Without this a network card of the kernel's own takes many packets as one.
        for (const test_machine_t* const machine : {&anna, &ben, &internet, &her_router_, &his_router_})
            shell(*machine,
                  "for card in $(ip -o link | grep -o 'cable[0-9]*'); do ip link set $card gso_max_segs 1; "
                  "done");
        shell(internet,
              "nft 'table ip lossy { chain through { type filter hook forward priority 0; meta length > " +
                  std::to_string(bytes) + " drop; }; }'");
    }

    const test_machine_t anna, ben, internet;
    std::string settings;

private:
    static void shell(const test_machine_t& machine, const std::string& commands) {
        EXPECT_EQ(machine.output("(" + commands + ") 2>&1"), "") << commands;
    }

    const test_machine_t her_router_, his_router_;
    std::optional<child_process_t> relay_;
};

// What both ends' processes share.
struct common_t {
    std::atomic<uint32_t> id = 0; // of the one who is called
    std::atomic<uint32_t> moved = 0;
    std::atomic<uint32_t> last_round = UINT32_MAX;

    static common_t& make() {
        void* const memory =
            mmap(nullptr, sizeof(common_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        return *new (memory) common_t;
    }
};

// Full traffic, until both ends have moved, or long enough when they can't.
void talk_in_rounds(common_t& common, connection_ptr_t connection, bool is_caller, uint32_t max_rounds) {
    talker_t talker(std::move(connection), 0);
    bool has_moved = false;
    for (uint32_t round = 1; round <= common.last_round; ++round) {
        if (is_caller && (common.moved == 2 || round == max_rounds))
            common.last_round = round;
        talker.send_more(50);
        ASSERT_TRUE(talk({&talker}));
        ASSERT_TRUE(talker.is_complete());
        if (talker.moves() > 0 && !std::exchange(has_moved, true))
            ++common.moved;
    }
}

void call_through_routers(const char* masquerade, const char* strangers, uint32_t max_rounds, bool moves,
                          uint32_t longest_packet = 1500) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root";
    const homes_t homes(masquerade, strangers);
    homes.lose_packets_above(longest_packet);
    common_t& common = common_t::make();
    child_process_t ben = homes.ben.run([&] {
        run_in_fiber([&] {
            test_node_t node(homes.settings);
            ASSERT_TRUE(comes_true([&] { return node.node.client()->id() != 0; }));
            node.node.take_calls();
            common.id = node.node.client()->id();
            talk_in_rounds(common, accept(node.node), false, max_rounds);
        });
    });
    child_process_t anna = homes.anna.run([&] {
        run_in_fiber([&] {
            test_node_t node(homes.settings);
            ASSERT_TRUE(comes_true([&] {
                return common.id != 0 && node.node.client()->state() == packet_client_t::state_t::connected;
            }));
            const auto connection = call(node.node, {endpoint_kind_t::id, common.id.load()});
            ASSERT_EQ(wait_for_connection(*connection), result_success);
            talk_in_rounds(common, connection, true, max_rounds);
        });
    });
    EXPECT_EQ(anna.wait(), 0);
    std::cout << read_file(homes.ben.file("/tmp/log"));
    EXPECT_EQ(ben.wait(), 0);
    EXPECT_EQ(common.moved, moves ? 2u : 0u);
}

TEST(behind_two_routers, a_session_moves_where_they_drop_unknown_packets) {
    call_through_routers("masquerade", "drop", 1000, true);
}
TEST(behind_two_routers, a_session_stays_with_the_relay_where_no_port_can_be_punched) {
    call_through_routers("masquerade random", "drop", 8, false);
}

// Such a line lets the handshake through, and then loses all that follows.
TEST(behind_two_routers, a_session_moves_where_long_packets_are_lost) {
    call_through_routers("masquerade", "drop", 1000, true, 1300);
}
TEST(behind_two_routers, a_session_stays_with_the_relay_where_even_short_ones_are) {
    call_through_routers("masquerade", "drop", 8, false, 1000);
}

// The line of before is still there, but nothing comes through it any more.
TEST(new_network, lets_a_computer_call_an_address_again_at_once) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root";
    const test_machine_t anna, ben;
    test_machine_t::join(anna, "10.0.0.1", ben, "10.0.0.2");
    common_t& port = common_t::make();
    child_process_t called = ben.run([&] {
        run_in_fiber([&] {
            test_node_t node;
            node.node.take_calls();
            port.id = node.node.listen_port();
            const auto first = accept(node.node), second = accept(node.node);
            EXPECT_EQ(receive_text(*second), "again");
        });
    });
    child_process_t caller = anna.run([&] {
        run_in_fiber([&] {
            test_node_t node;
            ASSERT_TRUE(comes_true([&] { return port.id != 0; }));
            const endpoint_t there(ipv4_t(10, 0, 0, 2), static_cast<uint16_t>(port.id));
            auto connection = call(node.node, there);
            ASSERT_EQ(wait_for_connection(*connection), result_success);
            EXPECT_EQ(std::system("cable=$(ip -o link | grep -o 'cable[0-9]*' | head -1); "
                                  "ip address flush dev $cable; ip address add 10.0.0.3/24 dev $cable"),
                      0);
            send_text(*connection, "lost");
            EXPECT_TRUE(comes_true([&] { return connection->is_silent(); }));
            connection = call(node.node, there);
            ASSERT_EQ(wait_for_connection(*connection), result_success);
            send_text(*connection, "again");
            receive_text(*connection); // he has it, and leaves
            EXPECT_EQ(
                std::system("ip address add 10.0.0.1/24 dev $(ip -o link | grep -o 'cable[0-9]*' | head -1)"),
                0); // or the old line's end would take long
        });
    });
    EXPECT_EQ(caller.wait(), 0);
    EXPECT_EQ(called.wait(), 0);
}

// Its containers bring ten more.
TEST(own_addresses, name_the_one_by_which_others_find_this_computer) {
    std::string commands = "&& ip link add near type veth peer name far && ip link set far up && "
                           "ip link set near up && ip address add 10.0.0.1/24 dev near && "
                           "ip route add default via 10.0.0.2";
    for (int i = 1; i <= 10; ++i)
        commands += " && ip address add 172.20." + std::to_string(i) + ".1/24 dev near";
    run_in_network("127.0.0.1", commands, [] {
        run_in_fiber([] {
            test_node_t alice;
            ASSERT_TRUE(comes_true([] { return own_network_address() == ipv4_t(10, 0, 0, 1); }));
            const auto told = alice.node.lines().own_addresses({});
            ASSERT_EQ(told.count(), 8u);
            EXPECT_EQ(ipv4_t(told.first().address), ipv4_t(10, 0, 0, 1));
        });
    });
}

} // namespace
} // namespace vorlix
