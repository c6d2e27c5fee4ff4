#include <gtest/gtest.h>

#include "link/test_node.h"
#include "link/test_traffic.h"
#include "relay/test_relay.h"

namespace vorlix {
namespace {

TEST(relayed_connection, carries_packets_both_ways_and_ends_behind_the_last_one) {
    const scratch_dir_t folder;
    relay_process_t relay(folder / "relay");
    relay.command("sessions scam");
    run_in_fiber([&] {
        test_node_t alice(relay.settings() + "kl.vorlix.direct=false\n"), bob(relay.settings());
        ASSERT_TRUE(comes_online(alice.node) && comes_online(bob.node));
        bob.node.take_calls();
        auto [caller, called] = session_t(alice.node, bob.node, id_of(bob.node));

        const remote_t& remote = caller->remote();
        EXPECT_EQ(remote.way, remote_t::way_t::relay);
        EXPECT_EQ(remote.id, bob.node.client()->id());
        EXPECT_EQ(remote.fingerprint, bob.node.client()->identity().fingerprint());
        EXPECT_FALSE(remote.cipher.is_empty());
        EXPECT_TRUE(remote.is_scam);
        EXPECT_EQ(called->remote().id, alice.node.client()->id());

        talker_t a(caller, 200), b(called, 200);
        EXPECT_TRUE(talk({&a, &b}));
        EXPECT_TRUE(a.is_complete() && b.is_complete());
        EXPECT_EQ(a.moves(), 0u);

        send_text(*caller, "goodbye");
        a.leave();
        caller = nullptr;
        EXPECT_EQ(receive_text(*called), "goodbye");
        EXPECT_EQ(receive_text(*called), "ended: result_closed");
    });
}

TEST(relayed_connection, holds_the_sender_back_while_nobody_reads) {
    const scratch_dir_t folder;
    relay_process_t relay(folder / "relay");
    run_in_fiber([&] {
        test_node_t alice(relay.settings() + "kl.vorlix.direct=false\n"), bob(relay.settings());
        ASSERT_TRUE(comes_online(alice.node) && comes_online(bob.node));
        bob.node.take_calls();
        const auto [caller, called] = session_t(alice.node, bob.node, id_of(bob.node));
        expect_flow_control(caller, called);
    });
}

// The other computer is at another relay of the same network.
TEST(relayed_connection, goes_through_the_relay_where_the_other_computer_is) {
    const scratch_dir_t folder;
    const std::string any_port = relay_process_t::own_address() + ":0";
    relay_process_t relay(folder / "relay", {any_port, any_port});
    const auto settings_for = [&](bool first) { // "kl.vorlix.boot_addrs=FIRST;SECOND"
        std::string settings = relay.settings() + "kl.vorlix.direct=false\n";
        const size_t begin = settings.find("boot_addrs=") + 11, middle = settings.find(';', begin);
        return first ? settings.erase(middle, settings.find('\n', middle) - middle)
                     : settings.erase(begin, middle + 1 - begin);
    };
    run_in_fiber([&] {
        test_node_t alice(settings_for(true)), bob(settings_for(false));
        ASSERT_TRUE(comes_online(alice.node) && comes_online(bob.node));
        EXPECT_NE(alice.node.client()->line().greeting->relay, bob.node.client()->line().greeting->relay);
        bob.node.take_calls();
        const auto [caller, called] = session_t(alice.node, bob.node, id_of(bob.node));
        talker_t a(caller, 50), b(called, 50);
        EXPECT_TRUE(talk({&a, &b}));
        EXPECT_TRUE(a.is_complete() && b.is_complete());
    });
}

} // namespace
} // namespace vorlix
