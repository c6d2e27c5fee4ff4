/*
 * Tests the datagram socket against a real peer and real system calls, within fibers because the
 * socket delivers by messages. They cover sizes up to the largest, a process whose descriptor 0 is
 * free, refused addresses, and groups and broadcasts. The last two kinds need interfaces and
 * routes of their own, so that test runs in a network made for it.
 */
#include "net/udp_socket.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <string>

#include "actor/test_run.h"
#include "net/test_network.h"

namespace vorlix {
namespace {

using fiber::run_in_fiber;

// What the socket's owner receives next, or "nothing" within the time.
std::string next_datagram(const udp_socket_t& socket, uint32_t ms = 30000) {
    // Waiting for both kinds lets an error end the wait early. An error and a timeout both read as
    // "nothing", whereas an empty datagram gives an empty string.
    const auto got = fiber::fiber_wait_for<udp_socket_t::data_msg_t, error_msg_t>(socket, ms);
    const auto* const data = got.as<udp_socket_t::data_msg_t>();
    return data ? std::string(text_of(data->bytes)) : "nothing";
}

TEST(udp_socket, carries_datagrams_of_every_size_both_ways) {
    run_in_fiber([] {
        test_peer_t peer;
        udp_socket_t socket;
        // 65507 is the most that fits: 65535 less 20 bytes of IP header and 8 of UDP header. The
        // empty texts must arrive as datagrams of their own.
        const std::string texts[] = {"a", "", "bc", std::string(65507, 'd'), ""};
        for (const std::string& text : texts) {
            // The socket was never bound; the system gives it a port at the first send. The peer
            // therefore has to receive before it can answer.
            ASSERT_TRUE(socket.send_to(peer.endpoint(), bytes_of(text)));
            ASSERT_EQ(peer.receive(), text);
            peer.send(peer.sender(), text);
        }
        // The answers were left to gather during the first loop, so this also checks that they
        // keep their order.
        for (const std::string& text : texts) {
            const auto got = fiber::fiber_wait_for<udp_socket_t::data_msg_t>(socket, 30000);
            ASSERT_TRUE(got.message);
            EXPECT_EQ(text_of(got.as<udp_socket_t::data_msg_t>()->bytes), text);
            EXPECT_EQ(got.as<udp_socket_t::data_msg_t>()->source.to_string(), peer.endpoint().to_string());
        }
    });
}

TEST(udp_socket, works_in_a_process_without_standard_input) {
    base::child_process_t process([] {
        // The system hands out the lowest free number, so the next descriptor opened in this
        // process is 0, which must count as a valid one.
        close(STDIN_FILENO);
        run_in_fiber([] {
            udp_socket_t socket;
            // Descriptor 0 is in use again, and by something that closes on exec.
            EXPECT_EQ(fcntl(STDIN_FILENO, F_GETFD), FD_CLOEXEC);
            test_peer_t peer;
            ASSERT_TRUE(socket.send_to(peer.endpoint(), bytes_of("ask")));
            peer.receive();
            peer.send(peer.sender(), "answer");
            EXPECT_EQ(next_datagram(socket), "answer");
        });
        // Whatever took number 0 must have closed it by the end of the run.
        EXPECT_EQ(fcntl(STDIN_FILENO, F_GETFD), -1);
        // Failed checks in the child are unknown to the parent's test, so they travel as the exit
        // status.
        return testing::Test::HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(process.wait(), 0);
}

TEST(udp_socket, refuses_what_it_cannot_reach) {
    run_in_fiber([] {
        const test_peer_t peer;
        udp_socket_t socket;
        EXPECT_FALSE(socket.bind(peer.endpoint())); // taken
        // A host name is refused; bind doesn't look it up.
        EXPECT_FALSE(socket.bind(endpoint_t("localhost", 0)));
        EXPECT_FALSE(socket.send_to(endpoint_t("localhost", peer.endpoint().first_port()), bytes_of("a")));
        // One byte more than a datagram can hold.
        EXPECT_FALSE(socket.send_to(peer.endpoint(), std::vector<uint8_t>(65508)));
    });
}

TEST(udp_socket, reaches_groups_and_broadcast_addresses_when_it_may) {
    const auto test = [] {
        run_in_fiber([] {
            const endpoint_t group(ipv4_t(239, 1, 2, 3), 5000), broadcast(ipv4_t(192, 0, 2, 255), 5000);
            udp_socket_t receiver, sender;
            // Bound to all addresses, since a socket bound to one of the computer's own would get
            // neither the group's datagrams nor the broadcasts.
            ASSERT_TRUE(receiver.bind(endpoint_t(ipv4_t(), 5000)));
            ASSERT_TRUE(receiver.join_group(group));
            EXPECT_FALSE(receiver.join_group(group)); // its one interface has done so
            ASSERT_EQ(std::system("ip link add wan type veth peer name down && ip link set wan up &&"
                                  "ip address add 198.51.100.1/24 dev wan"),
                      0);
            // Joining again fails on lan, but one success is enough for true.
            EXPECT_TRUE(receiver.join_group(group)); // the new interface does

            ASSERT_TRUE(sender.send_to(group, bytes_of("to the group")));
            EXPECT_EQ(next_datagram(receiver), "to the group");

            // The system refuses broadcasts until the option is set. Nothing was sent, so the next
            // datagram to arrive is "to all".
            EXPECT_FALSE(sender.send_to(broadcast, bytes_of("not allowed")));
            ASSERT_TRUE(sender.set_broadcast(true));
            ASSERT_TRUE(sender.send_to(broadcast, bytes_of("to all")));
            EXPECT_EQ(next_datagram(receiver), "to all");
        });
    };
    // These commands make the interface with the broadcast address that the test sends to, and the
    // route that the group needs.
    run_in_network(
        "192.0.2.1",
        "&& ip link add lan type veth peer name far && ip link set far up && ip link set lan up &&"
        "ip address add 192.0.2.10/24 broadcast 192.0.2.255 dev lan && ip route add 239.0.0.0/8 dev lan",
        test);
}

} // namespace
} // namespace vorlix
