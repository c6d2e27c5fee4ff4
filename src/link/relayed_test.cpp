#include <gtest/gtest.h>

#include <cstdlib>

#include "link/lines.h"
#include "link/test_node.h"
#include "link/test_traffic.h"
#include "net/test_network.h"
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

// For which the relay takes its time.
TEST(relayed_connection, waits_for_this_computers_own_line_to_the_relay) {
    const scratch_dir_t folder;
    auto relay = std::make_unique<relay_process_t>(folder / "relay");
    const std::string address = relay->address();
    run_in_fiber([&] {
        test_node_t bob(relay->settings());
        ASSERT_TRUE(comes_online(bob.node));
        const endpoint_t id = id_of(bob.node);
        bob.node.take_calls();
        relay->command("on 1 late 500");
        test_node_t alice(relay->settings());
        { const session_t session(alice.node, bob.node, id); }

        // While the relay is away, a call fails as soon as another try has. Once it is back, the call finds
        // it.
        relay->kill();
        ASSERT_TRUE(
            comes_true([&] { return alice.node.client()->status().state == relay_state_t::waiting; }));
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(wait_for_connection(*call(alice.node, id)), result_relay_offline);
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(10));
        relay = std::make_unique<relay_process_t>(folder / "relay", std::vector{address});
        bob.node.client()->reconnect();
        ASSERT_TRUE(comes_online(bob.node));
        const session_t session(alice.node, bob.node, id);
    });
}

TEST(relayed_connection, fails_where_the_relay_leaves_right_behind_its_answer) {
    const scratch_dir_t folder;
    relay_process_t relay(folder / "relay");
    run_in_fiber([&] {
        test_node_t alice(relay.settings()), bob(relay.settings());
        ASSERT_TRUE(comes_online(alice.node) && comes_online(bob.node));
        bob.node.take_calls();
        const auto caller = call(alice.node, id_of(bob.node));
        const auto called = accept(bob.node);
        // No fiber runs until both have left, so the caller reads them at once.
        while (relay.command("heard 11") != "ok")
            ;
        EXPECT_EQ(relay.command("to " + std::to_string(alice.node.client()->id()) + " refuse 10"), "ok");
        EXPECT_EQ(relay.command("heard 11"), "ok");
        EXPECT_EQ(wait_for_connection(*caller), result_closed);
    });
}

TEST(relayed_connection, may_be_on_its_way_when_the_lines_are_closed) {
    const scratch_dir_t folder;
    relay_process_t relay(folder / "relay");
    run_in_fiber([&] {
        test_node_t alice(relay.settings() + "kl.vorlix.listen_socket=0\n"), bob(relay.settings());
        ASSERT_TRUE(comes_online(alice.node) && comes_online(bob.node));
        const endpoint_t id = id_of(bob.node);
        const connection_ptr_t callers[] = {call(alice.node, id), call(alice.node, id), call(alice.node, id)};
        connect_target_t target;
        ASSERT_TRUE(alice.node.client()->resolve(id, target).is_success()); // all are answered at once
        alice.node.suspend();
        for (const auto& caller : callers)
            EXPECT_FALSE(wait_for_connection(*caller).is_success());
    });
}

TEST(relayed_connection, tells_the_relay_what_becomes_of_it) {
    const scratch_dir_t folder;
    relay_process_t relay(folder / "relay");
    run_in_fiber([&] {
        test_node_t alice(relay.settings() + "kl.vorlix.direct=false\n"), bob(relay.settings());
        ASSERT_TRUE(comes_online(alice.node) && comes_online(bob.node));
        bob.node.take_calls();
        const auto [caller, called] = session_t(alice.node, bob.node, id_of(bob.node));
        called->report_refusal(connection_t::refusal_t::rejected);
        const auto has_told = [&](const vorlix_node& node, const char* type) {
            const std::string line = std::to_string(node.client()->id()) + " tells something: " + type + "\n";
            return comes_true(
                [&] { return read_file(folder / "relay/log").find(line) != std::string::npos; });
        };
        EXPECT_TRUE(has_told(alice.node, "41")); // the heartbeat
        EXPECT_TRUE(has_told(bob.node, "15"));
    });
}

// For a computer that knows only one of the two.
std::string settings_for(const relay_process_t& relays, bool first) { // "kl.vorlix.boot_addrs=FIRST;SECOND"
    std::string settings = relays.settings() + "kl.vorlix.direct=false\n";
    const size_t begin = settings.find("boot_addrs=") + 11, middle = settings.find(';', begin);
    return first ? settings.erase(middle, settings.find('\n', middle) - middle)
                 : settings.erase(begin, middle + 1 - begin);
}

// The other computer is at another relay of the same network.
TEST(relayed_connection, goes_through_the_relay_where_the_other_computer_is) {
    const scratch_dir_t folder;
    const relay_process_t relays(folder / "relay",
                                 {relay_process_t::new_address(), relay_process_t::new_address()});
    run_in_fiber([&] {
        test_node_t alice(settings_for(relays, true)), bob(settings_for(relays, false));
        ASSERT_TRUE(comes_online(alice.node) && comes_online(bob.node));
        EXPECT_NE(alice.node.client()->line().greeting->relay, bob.node.client()->line().greeting->relay);
        bob.node.take_calls();
        const auto [caller, called] = session_t(alice.node, bob.node, id_of(bob.node));
        talker_t a(caller, 50), b(called, 50);
        EXPECT_TRUE(talk({&a, &b}));
        EXPECT_TRUE(a.is_complete() && b.is_complete());
    });
}

// Its computer still confirms all that comes.
TEST(relayed_connection, ends_when_that_relay_has_stopped_in_its_tracks) {
    const scratch_dir_t folder;
    relay_process_t relays(folder / "relay",
                           {relay_process_t::new_address(), relay_process_t::new_address()});
    run_in_fiber([&] {
        test_node_t alice(settings_for(relays, true)), bob(settings_for(relays, false));
        ASSERT_TRUE(comes_online(alice.node) && comes_online(bob.node));
        relay_pace_t pace = quick_pace;
        pace.echo_ms = 2000; // in which a busy machine still answers
        alice.node.client()->set_pace(pace);
        bob.node.take_calls();
        const auto [caller, called] = session_t(alice.node, bob.node, id_of(bob.node));
        EXPECT_EQ(relays.command("to all silence"), "ok");
        EXPECT_EQ(receive_text(*caller), "ended: vorlix_keepalive_timeout");
    });
}

// After a change of the network, the old one still counts as connected for a while.
TEST(relayed_connection, finds_a_new_line_to_that_relay_where_the_old_one_leads_nowhere) {
    run_in_network("127.0.0.1", "", [] {
        run_in_fiber([] {
            const scratch_dir_t folder;
            const relay_process_t relay(folder / "relay", {"127.0.0.1:6568", "127.0.0.1:6569"});
            test_node_t alice(relay.settings()); // comes to the first
            ASSERT_TRUE(comes_online(alice.node));
            const endpoint_t second("127.0.0.1:6569");
            const auto old = alice.node.lines().to_relay(second);
            packet_client_t& line = *old->client();
            ASSERT_TRUE(comes_true([&] { return line.state() == packet_client_t::state_t::connected; }));
            const std::string cut =
                "nft 'table ip cut { chain in { type filter hook input priority 0; tcp dport " +
                std::to_string(line.local_endpoint().first_port()) + " drop; }; }'";
            ASSERT_EQ(std::system(cut.c_str()), 0);
            EXPECT_EQ(line.send_packet(word_pair_packet_t()), result_success);
            ASSERT_TRUE(comes_true([&] { return line.is_silent(); }));
            EXPECT_FALSE(alice.node.lines().to_relay(second) == old);
            EXPECT_EQ(std::system("nft delete table ip cut"), 0); // or the old line's end would take long
        });
    });
}

} // namespace
} // namespace vorlix
