#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <deque>
#include <random>
#include <thread>

#include "link/open_line.h"
#include "link/race.h"
#include "link/test_node.h"
#include "link/test_traffic.h"
#include "net/test_identity.h"
#include "net/test_network.h"
#include "relay/packets/all.h"
#include "relay/test_relay.h"

namespace vorlix {
namespace {

// Whatever strangers send, a session goes on meanwhile. For longer runs: STRANGERS=1000 SEED=2.
class strangers : public testing::Test {
protected:
    struct world_t {
        explicit world_t(const std::string& settings) : alice(settings), bob(settings) {
            // Bob's program looks at each call, and goes away again.
            taker = fiber::fiber_spawn([this] {
                bob.node.take_calls();
                while (const auto message = fiber::fiber_receive()) {
                    const auto* const call = msg_cast<vorlix_node::call_msg_t>(*message, bob.node);
                    if (!call)
                        continue;
                    fiber::fiber_spawn([this, number = call->call] {
                        const auto connection = make_ref<connection_t>(bob.node);
                        connection->set_receiving(true);
                        connection->accept(number);
                        if (wait_for_connection(*connection).is_success())
                            talk_with(connection);
                    });
                }
            });
        }
        ~world_t() { taker->quit(); }

        static void talk_with(const connection_ptr_t& connection) { // sends back what comes
            while (const auto message = fiber::fiber_receive()) {
                if (msg_cast<framed_stream_t::close_msg_t>(*message, *connection))
                    return;
                if (const auto* const data = msg_cast<framed_stream_t::data_msg_t>(*message, *connection))
                    connection->write_packet(data->packet.bytes());
            }
        }
        void expect_answer(connection_t& connection) {
            send_text(connection, "are you there?");
            EXPECT_EQ(receive_text(connection), "are you there?");
        }

        test_node_t alice, bob;
        ref_ptr<fiber::fiber_t> taker;
    };

    uint32_t below(uint32_t n) { return static_cast<uint32_t>(random_() % n); }
    std::vector<uint8_t> some_bytes(size_t count) {
        std::vector<uint8_t> bytes(count);
        for (uint8_t& byte : bytes)
            byte = static_cast<uint8_t>(below(3) == 0 ? random_() : below(4));
        return bytes;
    }
    // A session's data, mostly with one of the kinds that there are, or a packet.
    std::vector<uint8_t> some_frame() {
        std::vector<uint8_t> frame = some_bytes(3 + below(40));
        static constexpr uint8_t types[] = {0, 3, 8, 9, 10, 11, 12, 13, 14, 15, 17, 41};
        frame[0] = 0;
        frame[1] = static_cast<uint8_t>(below(2) ? 0 : 10 + below(8));
        frame[2] = frame[1] ? static_cast<uint8_t>(below(4)) : types[below(sizeof(types))];
        return frame;
    }
    static uint32_t number(const char* name, uint32_t usual) {
        const char* const text = std::getenv(name);
        return text ? static_cast<uint32_t>(std::atoi(text)) : usual;
    }

    std::mt19937 random_{number("SEED", 1)};
};

TEST_F(strangers, cannot_disturb_a_session_from_the_listener) {
    run_in_fiber([&] {
        world_t world("");
        const auto session = call(world.alice.node, world.bob.address());
        ASSERT_EQ(wait_for_connection(*session), result_success);
        const test_identity_t stranger;
        for (uint32_t i = 0; i < number("STRANGERS", 30); ++i) {
            const auto socket = make_ref<tcp_socket_t>();
            ASSERT_EQ(socket->connect(loopback, world.bob.node.listen_port(), enough_time), result_success);
            if (below(4) == 0) {
                (void)stream_write_all(*socket, some_bytes(below(300)), enough_time);
            } else {
                ref_ptr<packet_stream_t> stream;
                auto flags = static_cast<uint16_t>(below(3) ? 0 : hello_packet_t::is_peer);
                ASSERT_EQ(open_line(socket, *stranger.credentials(), false, flags, stream), result_success);
                stream->bind_current_loop();
                for (uint32_t packets = below(50); packets > 0; --packets)
                    (void)stream->send(some_frame());
                stream->request_writable();
                fiber::fiber_wait_for<writable_msg_t>(*stream, 100);
            }
            world.expect_answer(*session);
        }
    });
}

// Sixteen addresses hold all places, or take and leave them as fast as they can.
TEST_F(strangers, keep_nobody_out) {
    std::string addresses;
    for (int i = 1; i <= 17; ++i)
        addresses += " && ip address add 10.0.0." + std::to_string(i) + "/32 dev lo";
    run_in_network("127.0.0.1", addresses, [&] {
        run_in_fiber([&] {
            world_t world("");
            const uint16_t port = world.bob.node.listen_port();
            const test_identity_t identity;
            // Who calls one of this computer's own addresses does it from there.
            const auto begin_line = [&](int from, ref_ptr<packet_stream_t>& stream) {
                const auto socket = make_ref<tcp_socket_t>();
                uint16_t flags = 0;
                const auto address = ipv4_t(10, 0, 0, static_cast<uint8_t>(from));
                return socket->connect(address, port, enough_time).is_success() &&
                       open_line(socket, *identity.credentials(), false, flags, stream).is_success();
            };
            std::vector<ref_ptr<fiber::fiber_t>> callers;
            uint32_t lines = 0;
            bool is_over = false;
            for (int from = 1; from <= 16; ++from) {
                callers.push_back(fiber::fiber_spawn([&, from] {
                    std::vector<ref_ptr<packet_stream_t>> held(50);
                    for (uint32_t i = 0; !is_over && fiber::fiber_sleep(1); ++i) {
                        auto& next = held[i % (from % 2 ? 1 : held.size())];
                        next = nullptr;
                        lines += begin_line(from, next);
                    }
                }));
            }
            const auto get_in = [&] {
                ASSERT_TRUE(comes_true([&] { return lines >= number("LINES_HELD", 420); }));
                for (int i = 0; i < 5; ++i) {
                    test_node_t carol;
                    const auto session = call(carol.node, {ipv4_t(10, 0, 0, 17), port});
                    ASSERT_EQ(wait_for_connection(*session), result_success) << i;
                    world.expect_answer(*session);
                }
            };
            get_in();
            is_over = true; // also where that has failed
            for (const auto& caller : callers)
                caller->quit();
        });
    });
}

// Somebody behind the same router begins lines and leaves them there, 150 a second.
TEST_F(strangers, keep_nobody_out_of_their_own_address) {
    run_in_fiber([&] {
        world_t world("");
        const uint16_t port = world.bob.node.listen_port();
        std::atomic<uint32_t> begun = 0;
        std::jthread flood([&](const std::stop_token& end) {
            std::deque<fd_handle_t> held;
            while (!end.stop_requested()) {
                held.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
                const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
                begun +=
                    connect(held.back().fd(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) ==
                    0;
                if (held.size() > 900)
                    held.pop_front();
                std::this_thread::sleep_for(std::chrono::microseconds(1'000'000 / 150));
            }
        });
        ASSERT_TRUE(comes_true([&] { return begun >= 300; }));
        for (int i = 0; i < 10; ++i) {
            test_node_t carol;
            const auto session = call(carol.node, {loopback, port});
            ASSERT_EQ(wait_for_connection(*session), result_success) << i;
            world.expect_answer(*session);
        }
    });
}

// A caller lists addresses, which this computer then dials.
TEST_F(strangers, cannot_disturb_a_session_through_the_relay) {
    const scratch_dir_t folder, own;
    relay_process_t relay(folder / "relay");
    run_in_fiber([&] {
        world_t world(relay.settings());
        ASSERT_TRUE(comes_online(world.alice.node) && comes_online(world.bob.node));
        const auto session = call(world.alice.node, id_of(world.bob.node), true);
        ASSERT_EQ(wait_for_connection(*session), result_success);

        const test_listener_t forbidden;
        test_computer_t computer(own, relay.settings());
        const auto stranger = computer.make_client();
        stranger->start();
        ASSERT_TRUE(comes_true([&] { return stranger->state() == packet_client_t::state_t::connected; }));
        for (uint32_t i = 0; i < number("STRANGERS", 30); ++i) {
            const auto request = make_ref<punch_request_t>();
            request->flags = punch_request_t::wants_addresses;
            request->peer_id = world.bob.node.client()->id();
            request->tag = static_cast<uint16_t>(100 + i);
            for (uint32_t addresses = below(60); addresses > 0; --addresses)
                request->addresses.push(
                    {static_cast<uint8_t>(below(4)),
                     below(2) ? loopback.value() : static_cast<uint32_t>(random_()) | 0xE0000000,
                     forbidden.port});
            ref_ptr<punch_response_t> answer;
            (void)stranger->request_wait(request, answer);
            for (uint32_t blocks = below(50); blocks > 0; --blocks) {
                std::vector<uint8_t> block = some_bytes(below(40));
                if (!block.empty())
                    block[0] = static_cast<uint8_t>(below(4));
                (void)stranger->send_blob(request->tag, block);
            }
            if (below(2)) {
                word_packet_t end;
                end.tag = request->tag;
                (void)stranger->send_packet(end);
            }
            world.expect_answer(*session);
        }
        EXPECT_TRUE(fiber::fiber_wait_for<accept_msg_t>(*forbidden.socket, 1).timed_out);
        stranger->stop();
    });
}

} // namespace
} // namespace vorlix
