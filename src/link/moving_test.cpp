#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <random>

#include "link/lines.h"
#include "link/test_node.h"
#include "link/test_traffic.h"
#include "net/test_network.h"
#include "relay/test_relay.h"

namespace vorlix {
namespace {

// Two computers with an address that isn't the loopback's, so that they can reach each other, and a relay.
class moving_connection : public testing::Test {
protected:
    struct world_t {
        void start_relay() {
            relay = nullptr;
            relay = std::make_unique<relay_process_t>(folder / "relay",
                                                      std::vector<std::string>{"127.0.0.1:6568"});
        }
        session_t begin_session() {
            EXPECT_TRUE(comes_online(alice.node) && comes_online(bob.node));
            return {alice.node, bob.node, id_of(bob.node)};
        }

        void disturb(uint32_t how) {
            const auto& victim = how % 2 ? alice : bob;
            if (how % 3 == 0)
                relay->kill();
            else
                relay->command("to " + std::to_string(victim.node.client()->id()) + " hangup");
        }
        void begin_anew() { // with a relay, and no lines
            alice.node.suspend();
            bob.node.suspend();
            start_relay();
            alice.node.start();
            bob.node.start();
        }

        const scratch_dir_t folder;
        std::unique_ptr<relay_process_t> relay =
            std::make_unique<relay_process_t>(folder / "relay", std::vector<std::string>{"127.0.0.1:6568"});
        test_node_t alice{relay->settings()}, bob{relay->settings()};
    };

    static void run(const std::function<void(world_t&)>& test) {
        run_in_network(
            "127.0.0.1",
            "&& ip link add near type veth peer name far && ip address add 10.0.0.1/24 dev near && "
            "ip link set near up && ip link set far up",
            [&] {
                if (const char* const log = std::getenv("LOG"))
                    log_set_file_path(log);
                run_in_fiber([&] {
                    world_t world;
                    world.bob.node.take_calls();
                    test(world);
                });
            });
    }
    static bool is_direct(const session_t& session) { // at both ends
        return session.caller->remote().way == remote_t::way_t::direct &&
               session.called->remote().way == remote_t::way_t::direct;
    }
    static uint32_t number(const char* name, uint32_t usual) { // from the environment
        const char* const text = std::getenv(name);
        return text ? static_cast<uint32_t>(std::atoi(text)) : usual;
    }
};

TEST_F(moving_connection, leaves_the_relay_in_full_traffic) {
    run([](world_t& world) {
        auto [caller, called] = world.begin_session();
        const uint32_t id = world.bob.node.client()->id();
        talker_t a(caller, 100), b(called, 100);
        while (a.moves() == 0 || b.moves() == 0) {
            a.send_more(100);
            b.send_more(100);
            ASSERT_TRUE(talk({&a, &b}));
            ASSERT_TRUE(a.is_complete() && b.is_complete());
        }
        EXPECT_EQ(caller->remote().way, remote_t::way_t::direct);
        EXPECT_EQ(caller->remote().fingerprint, world.bob.node.client()->identity().fingerprint());
        EXPECT_EQ(caller->remote().id, id);
        EXPECT_TRUE(called->remote().is_near);

        world.relay->kill();
        a.send_more(500);
        b.send_more(500);
        EXPECT_TRUE(talk({&a, &b}));
        EXPECT_TRUE(a.is_complete() && b.is_complete());
    });
}

// All arrives, or both ends are told. For longer runs: MOVES=1000 SEED=2.
TEST_F(moving_connection, survives_the_end_of_the_relay_or_tells_both_ends) {
    run([](world_t& world) {
        std::mt19937 random(number("SEED", 1));
        uint32_t usual_time = 0; // until both ends have moved, in ms
        uint32_t complete = 0, moved = 0;
        const uint32_t moves = number("MOVES", 6);
        for (uint32_t i = 0; i <= moves; ++i) {
            const bool is_first = i == 0; // which nothing disturbs
            const auto begin = std::chrono::steady_clock::now();
            auto [caller, called] = world.begin_session();
            talker_t a(std::exchange(caller, nullptr), 50), b(std::exchange(called, nullptr), 50);
            fiber::timer_t fault, end;
            const uint32_t fault_time =
                is_first ? 0 : 1 + static_cast<uint32_t>(random() % (usual_time * 3 / 2));
            if (!is_first)
                fault.start(fault_time);
            end.start(fault_time + 4 * enough_time); // a busy machine takes 30 s for what else takes one

            const auto are_complete = [&] { return a.is_complete() && b.is_complete(); };
            const auto have_moved = [&] { return a.moves() + b.moves() == 2; };
            bool goes_on = true, needs_relay = true;
            while (goes_on || (!are_complete() && !(a.has_ended() && b.has_ended()))) {
                const auto message = fiber::fiber_receive();
                ASSERT_FALSE(msg_cast<fiber::timer_t::expired_msg_t>(*message, end))
                    << i << ": " << a.received() << a.has_ended() << " " << b.received() << b.has_ended();
                a.handle(*message);
                b.handle(*message);
                ASSERT_TRUE(a.is_intact() && b.is_intact()) << i;
                if (msg_cast<fiber::timer_t::expired_msg_t>(*message, fault)) {
                    needs_relay = !have_moved();
                    world.disturb(random());
                    goes_on = false;
                }
                if (is_first && have_moved())
                    goes_on = false;
                if (goes_on && are_complete()) {
                    a.send_more(50);
                    b.send_more(50);
                }
            }
            EXPECT_TRUE(needs_relay || are_complete()) << i;
            if (is_first)
                usual_time = static_cast<uint32_t>((std::chrono::steady_clock::now() - begin) /
                                                   std::chrono::milliseconds(1));
            complete += !is_first && are_complete();
            moved += !is_first && have_moved();
            a.leave();
            b.leave();
            world.begin_anew();
        }
        std::printf("%u of %u sessions were completed, %u had moved\n", complete, moves, moved);
    });
}

// By a caller who sends both at once, and needs no more than an ID for that.
TEST_F(moving_connection, stays_where_the_direct_line_ends_right_behind_its_acknowledgement) {
    run([](world_t& world) {
        ASSERT_TRUE(comes_online(world.alice.node) && comes_online(world.bob.node));
        lines_t& lines = world.alice.node.lines();
        const auto& relay = lines.client();
        const receivers_t::entry_t own(lines.receivers);
        const auto peer = lines.to_peer(world.bob.node.client()->identity().fingerprint());
        const auto request = make_ref<punch_request_t>();
        request->flags = punch_request_t::wants_addresses;
        request->peer_id = world.bob.node.client()->id();
        request->tag = own.number();
        relay->post_request(request);
        const auto called = accept(world.bob.node);
        const auto got = fiber::fiber_wait_for<packet_client_t::request_success_msg_t>(*relay, enough_time);
        ASSERT_TRUE(got.message);
        const auto answer =
            packet_cast<punch_response_t>(got.as<packet_client_t::request_success_msg_t>()->response);
        peer.race->add_addresses(answer->addresses, 0);

        const auto next_by_relay = [&] {
            const auto data = fiber::fiber_wait_for<packet_client_t::recv_msg_t>(*relay, enough_time);
            return data.message ? data.as<packet_client_t::recv_msg_t>()->bytes : blob_t();
        };
        ASSERT_EQ(next_by_relay().size(), 1u); // the marker: it moves
        ASSERT_TRUE(comes_true([&] { return peer.route->state() == packet_client_t::state_t::connected; }));
        EXPECT_EQ(peer.route->send_blob(answer->tag, std::array<uint8_t, 1>{2}), result_success);
        EXPECT_EQ(peer.route->send_packet(login_result_packet_t()), result_success);
        send_text(*called, "hello");
        EXPECT_GT(next_by_relay().size(), 5u);
        EXPECT_EQ(called->remote().way, remote_t::way_t::relay);
    });
}

// A line counts as connected for a while after nothing gets through any more.
TEST_F(moving_connection, finds_a_new_line_where_the_old_one_leads_nowhere) {
    run([](world_t& world) {
        const session_t first = world.begin_session();
        ASSERT_TRUE(comes_true([&] { return is_direct(first); }));
        const auto port = [](const connection_t& connection) {
            return std::to_string(connection.remote().address.first_port());
        };
        const std::string ports = "{ " + port(*first.caller) + ", " + port(*first.called) + " }";
        const std::string cut =
            "nft 'table ip cut { chain in { type filter hook input priority 0; tcp sport " + ports +
            " tcp dport " + ports + " drop; }; }'";
        ASSERT_EQ(std::system(cut.c_str()), 0);
        send_text(*first.caller, "lost");
        send_text(*first.called, "lost");
        ASSERT_TRUE(comes_true([&] { return first.caller->is_silent() && first.called->is_silent(); }));

        const session_t second = world.begin_session();
        EXPECT_TRUE(comes_true([&] { return is_direct(second); }));
        EXPECT_EQ(std::system("nft delete table ip cut"), 0); // or the old line's end would take long
    });
}

TEST_F(moving_connection, stays_with_the_relay_where_the_other_end_does_not_follow) {
    run([](world_t& world) {
        const session_t first = world.begin_session();
        ASSERT_TRUE(comes_true([&] { return is_direct(first); }));
        world.bob.computer.set("kl.vorlix.relay_only", "true");
        const session_t second = world.begin_session(); // whose caller takes the line that is there
        send_text(*second.caller, "hello");
        EXPECT_EQ(receive_text(*second.called), "hello");
        EXPECT_EQ(second.called->remote().way, remote_t::way_t::relay);
    });
}

TEST_F(moving_connection, stands_when_two_computers_call_each_other_at_once) {
    run([](world_t& world) {
        world.alice.node.take_calls();
        for (uint32_t round = 0; round < number("ROUNDS", 3); ++round) {
            EXPECT_TRUE(comes_online(world.alice.node) && comes_online(world.bob.node));
            std::vector<connection_ptr_t> connections;
            for (int i = 0; i < 3; ++i) {
                connections.push_back(call(world.alice.node, id_of(world.bob.node)));
                connections.push_back(call(world.bob.node, id_of(world.alice.node)));
            }
            for (int i = 0; i < 3; ++i) {
                connections.push_back(accept(world.alice.node));
                connections.push_back(accept(world.bob.node));
            }
            std::vector<std::unique_ptr<talker_t>> talkers;
            std::vector<talker_t*> all;
            for (size_t i = 0; i < connections.size(); ++i) {
                if (i < 6) { // the callers'
                    EXPECT_EQ(wait_for_connection(*connections[i]), result_success);
                }
                all.push_back(talkers.emplace_back(std::make_unique<talker_t>(connections[i], 50)).get());
            }
            const deadline_t deadline(enough_time);
            while (!std::ranges::all_of(all, &talker_t::moves)) {
                ASSERT_GT(deadline.left(), 0u) << round;
                for (talker_t* const talker : all)
                    talker->send_more(20);
                ASSERT_TRUE(talk(all));
                for (talker_t* const talker : all)
                    ASSERT_TRUE(talker->is_complete());
            }
            // They all share one line.
            for (const auto& connection : connections) {
                const uint16_t port = connection->remote().address.first_port();
                EXPECT_TRUE(port == connections[0]->remote().address.first_port() ||
                            port == connections[1]->remote().address.first_port());
            }
            talkers.clear();
            connections.clear();
            if (round % 2 == 0) {
                world.alice.node.suspend();
                world.alice.node.start();
            }
        }
    });
}

} // namespace
} // namespace vorlix
