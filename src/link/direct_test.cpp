#include <gtest/gtest.h>

#include "link/lines.h"
#include "link/listener.h"
#include "link/open_line.h"
#include "link/test_node.h"
#include "link/test_traffic.h"
#include "net/test_identity.h"
#include "relay/packets/all.h"

namespace vorlix {
namespace {

TEST(direct_connection, carries_packets_both_ways_and_ends_behind_the_last_one) {
    run_in_fiber([] {
        test_node_t alice, bob;
        bob.node.take_calls();
        auto [caller, called] = session_t(alice.node, bob.node, bob.address());

        send_text(*caller, "hello");
        send_text(*called, "who is there?");
        EXPECT_EQ(receive_text(*called), "hello");
        EXPECT_EQ(receive_text(*caller), "who is there?");

        const remote_t& remote = caller->remote();
        EXPECT_EQ(remote.way, remote_t::way_t::direct);
        EXPECT_EQ(remote.fingerprint, bob.node.client()->identity().fingerprint());
        EXPECT_EQ(remote.address.to_string(), bob.address().to_string());
        EXPECT_FALSE(remote.cipher.is_empty());
        EXPECT_EQ(remote.id, 0u);
        EXPECT_EQ(called->remote().fingerprint, alice.node.client()->identity().fingerprint());

        for (int i = 0; i < 20; ++i) // more than a line takes at once
            caller->write_packet(mixed_bytes(50000));
        send_text(*caller, "goodbye");
        caller = nullptr;
        for (int i = 0; i < 20; ++i)
            EXPECT_EQ(receive_text(*called).size(), 50000u);
        EXPECT_EQ(receive_text(*called), "goodbye");
        EXPECT_EQ(receive_text(*called), "ended: result_closed");
    });
}

TEST(direct_connection, may_be_asked_for_room_when_the_other_end_has_left) {
    run_in_fiber([] {
        test_node_t alice, bob;
        bob.node.take_calls();
        auto [caller, called] = session_t(alice.node, bob.node, bob.address());
        called->set_receiving(false);
        send_text(*caller, "hello");
        caller = nullptr;
        EXPECT_TRUE(comes_true([&] { return alice.node.lines().sessions.empty(); }));
        const session_t next(alice.node, bob.node, bob.address()); // over the same line, behind the end

        called->request_send();
        fiber::fiber_sleep(1);
        called->set_receiving(true);
        EXPECT_EQ(receive_text(*called), "hello");
        EXPECT_EQ(receive_text(*called), "ended: result_closed");
    });
}

TEST(direct_connection, shares_its_line_with_others) {
    run_in_fiber([] {
        test_node_t alice, bob;
        bob.node.take_calls();
        std::vector<session_t> sessions;
        std::vector<std::unique_ptr<talker_t>> talkers;
        std::vector<talker_t*> all;
        for (int i = 0; i < 4; ++i) {
            sessions.emplace_back(alice.node, bob.node, bob.address());
            for (const auto& end : {sessions.back().caller, sessions.back().called})
                all.push_back(talkers.emplace_back(std::make_unique<talker_t>(end, 300)).get());
        }
        EXPECT_EQ(sessions[0].called->remote().address.to_string(),
                  sessions[3].called->remote().address.to_string());

        // The end of one in full traffic doesn't disturb the rest.
        all[0]->leave();
        sessions[0].caller = nullptr;
        all.erase(all.begin());
        EXPECT_TRUE(talk(all));
        EXPECT_TRUE(all[0]->has_ended());
        for (talker_t* const talker : all)
            EXPECT_TRUE(talker == all[0] || talker->is_complete());
    });
}

TEST(direct_connection, may_be_one_of_many_that_begin_at_once) {
    run_in_fiber([] {
        test_node_t alice, bob;
        bob.node.take_calls();
        std::vector<connection_ptr_t> ends;
        for (int i = 0; i < 20; ++i)
            ends.push_back(call(alice.node, bob.address()));
        for (int i = 0; i < 20; ++i)
            ends.push_back(accept(bob.node));
        for (int i = 0; i < 20; ++i)
            EXPECT_EQ(wait_for_connection(*ends[i]), result_success) << i;
    });
}

// As after a VPN has been switched on.
TEST(direct_connection, is_tried_anew_once_the_first_call_is_given_up) {
    run_in_fiber([] {
        test_node_t alice;
        const test_listener_t silent;
        auto connection = call(alice.node, {loopback, silent.port});
        const auto first = silent.accept();
        connection = nullptr;
        ASSERT_TRUE(comes_true([&] { return alice.node.lines().sessions.empty(); }));
        connection = call(alice.node, {loopback, silent.port});
        const auto second = silent.accept();
    });
}

TEST(direct_connection, tells_why_it_fails) {
    const uint32_t status = run_in_fiber([] {
        test_node_t alice, bob;
        const auto result_of = [&](const endpoint_t& who) {
            return std::string(wait_for_connection(*call(alice.node, who)).to_string().view());
        };
        EXPECT_EQ(result_of({loopback, 1}), "errno_111");
        EXPECT_EQ(result_of(endpoint_t("no-such-host.invalid:1")), "vorlix_no_dns_entry");
        EXPECT_EQ(result_of({}), "result_invalid_address");
        EXPECT_EQ(result_of(endpoint_t("123456789")), "result_relay_offline");
        EXPECT_EQ(result_of(bob.address()), "vorlix_client_offline"); // it takes no calls

        const test_listener_t stranger; // who speaks, but not TLS
        const auto connection = call(alice.node, {loopback, stranger.port});
        const auto socket = stranger.accept();
        EXPECT_EQ(stream_write_all(*socket, mixed_bytes(1000), enough_time), result_success);
        EXPECT_NE(wait_for_connection(*connection), result_success);

        // An exception ends the call, and not the program.
        test_node_t carol("kl.vorlix.cli_ciphers=no cipher\n");
        EXPECT_EQ(wait_for_connection(*call(carol.node, bob.address())), result_aborted);

        const auto late = make_ref<connection_t>(bob.node);
        late->accept(1);
        EXPECT_EQ(wait_for_connection(*late), result_invalid_state);
    });
    EXPECT_EQ(status, 0u);
}

// Both come at once, so the line is gone before the connection hears of the answer.
TEST(direct_connection, fails_where_the_line_ends_right_behind_the_answer) {
    run_in_fiber([] {
        test_node_t alice;
        const test_listener_t listener;
        const test_identity_t identity;
        const auto connection = call(alice.node, {loopback, listener.port});
        ref_ptr<packet_stream_t> stream;
        uint16_t flags = 0;
        ASSERT_EQ(open_line(listener.accept(), *identity.credentials(), true, flags, stream), result_success);
        stream->bind_current_loop();
        const auto channel = make_ref<packet_channel_t>(stream, false);
        channel->records().add<punch_request_t>();
        ref_ptr<packet_t> request;
        ASSERT_EQ(channel->receive_record(request, enough_time), result_success);

        punch_response_t answer;
        answer.value = request->value;
        answer.result = vorlix_success;
        answer.tag = 10;
        EXPECT_EQ(channel->send(0, answer), result_success);
        EXPECT_EQ(channel->send(0, login_result_packet_t()), result_success);
        EXPECT_EQ(wait_for_connection(*connection), result_closed);
    });
}

TEST(direct_connection, holds_the_sender_back_while_nobody_reads) {
    run_in_fiber([] {
        test_node_t alice, bob;
        bob.node.take_calls();
        auto [caller, called] = session_t(alice.node, bob.node, bob.address());
        expect_flow_control(caller, called);
    });
}

// The service restarts its listener, and tells at which port it is now.
TEST(node, listens_at_the_first_free_port) {
    run_in_fiber([] {
        test_node_t alice;
        const uint16_t taken = alice.node.listen_port();
        test_node_t bob("kl.vorlix.listen_port=" + std::to_string(taken));
        const uint16_t own = bob.node.listen_port();
        EXPECT_GT(own, taken);
        EXPECT_LT(own, taken + 10);

        bob.node.add_port_observer(ref_ptr(&fiber::calling_fiber()));
        const auto next_port = [&] {
            const auto got = fiber::fiber_wait_for<vorlix_node::port_msg_t>(bob.node, enough_time);
            return got.message ? got.as<vorlix_node::port_msg_t>()->port : -1;
        };
        EXPECT_EQ(next_port(), own);
        bob.computer.set("kl.vorlix.listen_socket", "0");
        EXPECT_EQ(next_port(), 0);
        EXPECT_EQ(wait_for_connection(*call(alice.node, {loopback, own})).to_string(), "errno_111");
        bob.computer.set("kl.vorlix.listen_socket", "2");
        EXPECT_GT(next_port(), taken);

        bob.node.suspend();
        EXPECT_EQ(next_port(), 0);
        bob.node.start();
        EXPECT_GT(next_port(), taken);
    });
}

TEST(listener, takes_the_usual_port_once_that_is_free) {
    run_in_fiber([] {
        auto other = std::make_unique<test_listener_t>(ipv4_t());
        const uint16_t usual = other->port;
        std::vector<uint16_t> ports;
        uint32_t accepted = 0;
        const listener_t listener(
            usual, 10, [&](const auto&) { ++accepted; }, [&](uint16_t port) { ports.push_back(port); }, 100);
        EXPECT_TRUE(comes_true([&] { return listener.port() > usual; }));
        fiber::fiber_sleep(300);
        EXPECT_EQ(ports.size(), 1u);
        other = nullptr;
        EXPECT_TRUE(comes_true([&] { return listener.port() == usual; }));
        EXPECT_EQ(ports.size(), 2u);
        EXPECT_EQ(make_ref<tcp_socket_t>()->connect(loopback, usual, enough_time), result_success);
        EXPECT_TRUE(comes_true([&] { return accepted == 1; }));
    });
}

} // namespace
} // namespace vorlix
