/*
 * Runs tcp_socket_t over real loopback connections, inside fibers, and checks what it reports when
 * a connection opens, carries data, ends, breaks or can't be made. Ends that the class can't
 * imitate itself, such as a peer that resets or a server that never answers, are made of plain
 * system sockets. Two helpers drive the request, wait and read or write cycle for the tests that
 * move longer streams. Waits have limits, so a lost notice shows as a failed check and not as a
 * hang. The short sleeps give the system time to deliver what a test needs to have arrived
 * already.
 */
#include "net/tcp_socket.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <string>
#include <vector>

#include "net/test_sockets.h"

namespace vorlix {
namespace {

using fiber::calling_fiber;
using fiber::fiber_spawn;

constexpr result_t refused(result_category_t::posix, ECONNREFUSED);

// A peer that this program's sockets can't imitate.
class raw_peer_t {
public:
    // The connect blocks, yet needs no accept() first: the system completes the handshake as soon
    // as the listener has room in its queue. A test can therefore make the peer and accept it
    // afterwards in the same fiber.
    explicit raw_peer_t(uint16_t server_port) {
        address_.sin_family = AF_INET;
        address_.sin_port = htons(server_port);
        address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        EXPECT_EQ(connect(socket_.fd(), reinterpret_cast<sockaddr*>(&address_), sizeof(address_)), 0);
    }
    void send(char_view_t text) {
        EXPECT_EQ(::send(socket_.fd(), text.data(), text.size(), 0), static_cast<ssize_t>(text.size()));
    }
    void reset() {
        // Lingering for zero seconds turns the close into a reset: the other end gets ECONNRESET
        // instead of an ordinary end of the stream.
        const linger at_once{.l_onoff = 1, .l_linger = 0};
        EXPECT_EQ(setsockopt(socket_.fd(), SOL_SOCKET, SO_LINGER, &at_once, sizeof(at_once)), 0);
        socket_.close();
    }

private:
    fd_handle_t socket_{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    sockaddr_in address_{};
};

// A server that neither takes nor refuses connections.
class silent_server_t {
public:
    silent_server_t() {
        socklen_t size = sizeof(address_);
        auto* const address = reinterpret_cast<sockaddr*>(&address_);
        address_.sin_family = AF_INET;
        address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        EXPECT_EQ(bind(listener_.fd(), address, size), 0);
        // A backlog of 0 still leaves room for one finished connection on Linux. only_client_
        // takes that place and nobody ever accepts it, so the system drops later attempts without
        // a word and their connect runs into its deadline.
        EXPECT_EQ(listen(listener_.fd(), 0), 0);
        // The bind left the port at 0 for the system to choose, so the real one has to be fetched
        // before only_client_ can connect and port() can tell it.
        EXPECT_EQ(getsockname(listener_.fd(), address, &size), 0);
        EXPECT_EQ(connect(only_client_.fd(), address, size), 0);
    }
    uint16_t port() const { return ntohs(address_.sin_port); }

private:
    fd_handle_t listener_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    fd_handle_t only_client_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    sockaddr_in address_{};
};

// What comes until the end, and how that is told.
std::string read_to_end(tcp_socket_t& socket, result_t& end) {
    std::string text;
    for (;;) {
        socket.request_readable();
        end = stream_wait_for<readable_msg_t>(socket, enough_time);
        // Smaller than the texts on purpose, so that one notice has to serve several reads. "the
        // last words" has 14 bytes: two reads fill the buffer, and a third finds nothing more or
        // the end.
        uint8_t buffer[7];
        // A full buffer means that more may be there; a short read means that it's time to ask for
        // the next notice. count starts at the full size only to enter the loop.
        for (uint32_t count = sizeof(buffer); end.is_success() && count == sizeof(buffer);) {
            end = socket.read(buffer, count);
            // Appended before the result is looked at, so this relies on read() setting count when
            // it fails, too.
            text += text_of({buffer, count});
        }
        if (!end.is_success())
            return text;
    }
}

// Sends and receives at the same time, as much of both.
std::vector<uint8_t> send_and_receive(tcp_socket_t& socket, std::span<const uint8_t> sent) {
    // As long as what is sent, so both ends must send the same number of bytes; otherwise one
    // waits for bytes that never come.
    std::vector<uint8_t> received(sent.size());
    std::span<uint8_t> missing(received);
    while (!sent.empty() || !missing.empty()) {
        uint32_t count = 0;
        // Either call may move nothing and still succeed. Writing and reading take turns in one
        // fiber because two ends that only wrote would fill each other's buffers and then both be
        // stuck.
        EXPECT_EQ(socket.write(sent, count), result_success);
        sent = sent.subspan(count);
        if (!sent.empty())
            socket.request_writable();
        EXPECT_EQ(socket.read(missing, count), result_success);
        missing = missing.subspan(count);
        if (!missing.empty())
            socket.request_readable();
        // Waits only while something is left, as after the last byte no notice has been requested.
        // On a timeout the rest of the result stays zero, and the caller's comparison fails.
        if ((!sent.empty() || !missing.empty()) &&
            !fiber::fiber_wait_for<readable_msg_t, writable_msg_t>(socket, enough_time).message)
            break;
    }
    return received;
}

TEST(tcp_socket, carries_more_than_its_buffers_hold_both_ways_at_once) {
    const auto there = mixed_bytes(1'000'000);
    // The reverse of the other direction, so bytes that came back to their own sender would not
    // pass for the right ones.
    const std::vector back(there.rbegin(), there.rend());
    run_in_fiber([&] {
        const socket_pair_t pair;
        // The far end changes hands: this fiber lets go of it before the other one binds it to its
        // own loop and uses it.
        pair.far->unbind_loop();
        const auto other = fiber_spawn([&] {
            pair.far->bind_current_loop();
            EXPECT_TRUE(send_and_receive(*pair.far, back) == there);
        });
        other->watch();
        EXPECT_TRUE(send_and_receive(*pair.near, there) == back);
        // The other fiber works on pair by reference, so its end has to come before pair goes out
        // of scope.
        EXPECT_TRUE(fiber::fiber_wait_for<fiber::quit_info_msg_t>(*other, enough_time).message);
        EXPECT_EQ(pair.near->bytes_received(), back.size());
    });
}

TEST(tcp_socket, gives_the_last_bytes_before_it_tells_the_end) {
    run_in_fiber([] {
        const test_listener_t listener;
        for (const bool is_reset : {false, true}) {
            // With a request made beforehand, the notice is under way while the bytes and the end
            // arrive. Without one, read_to_end() asks only after both are there.
            for (const bool is_waiting : {false, true}) { // for them to come, or only for the end
                SCOPED_TRACE(testing::Message() << is_reset << is_waiting);
                auto peer = std::make_unique<raw_peer_t>(listener.port);
                const auto socket = listener.accept();
                if (is_waiting)
                    socket->request_readable();
                peer->send("the last words");
                // Two different resets: this one is the peer's own and breaks the connection,
                // while the next one is the unique_ptr's, which destroys the peer. Without the
                // first, that is an ordinary close.
                if (is_reset)
                    peer->reset();
                peer.reset();
                fiber::fiber_sleep(20);

                result_t end;
                EXPECT_EQ(read_to_end(*socket, end), "the last words");
                EXPECT_EQ(end, is_reset ? result_t(result_category_t::posix, ECONNRESET) : result_closed);
                // The reason is told once; whoever reads on after ECONNRESET gets the same
                // result_closed as after an ordinary end.
                uint32_t count = 0;
                uint8_t byte = 0;
                EXPECT_EQ(socket->read({&byte, 1}, count), result_closed);
            }
        }
    });
}

TEST(tcp_socket, tells_a_broken_connection_unasked_and_once) {
    run_in_fiber([] {
        const test_listener_t listener;
        raw_peer_t peer(listener.port);
        const auto socket = listener.accept();
        peer.reset();
        // Nothing has been requested from the socket before this wait, so the message can only
        // have come unasked.
        const auto got = fiber::fiber_wait_for<error_msg_t>(*socket, enough_time);
        ASSERT_TRUE(got.message);
        EXPECT_EQ(got.as<error_msg_t>()->result, result_t(result_category_t::posix, ECONNRESET));
        // Takes a message of whatever type, so a second error or a stray notice within 50 ms would
        // show.
        EXPECT_FALSE(fiber::fiber_wait_if([](const fiber::msg_t&) { return true; }, 50).message);

        socket->request_readable(); // whoever hasn't heard of it doesn't wait for ever
        EXPECT_EQ(stream_wait_for<readable_msg_t>(*socket, enough_time), result_success);
        // The reset itself has been told already, so the write gets EPIPE, the system's answer for
        // a connection that is gone, and not ECONNRESET again.
        EXPECT_EQ(stream_write_all(*socket, bytes_of("x"), enough_time),
                  result_t(result_category_t::posix, EPIPE));
    });
}

TEST(tcp_socket, sends_one_notice_for_all_requests_until_it_is_ready) {
    run_in_fiber([] {
        const socket_pair_t pair;
        for (int i = 0; i < 3; ++i)
            pair.near->request_readable();
        EXPECT_EQ(stream_write_all(*pair.far, bytes_of("hello")), result_success);
        EXPECT_EQ(stream_wait_for<readable_msg_t>(*pair.near, enough_time), result_success);
        // Time for a second or third notice to turn up, if the three requests had not been merged
        // into one.
        fiber::fiber_sleep(20);
        EXPECT_FALSE(calling_fiber().has_messages());

        // The check follows without a wait in between, so the message must be posted within the
        // call itself, from the readiness that the socket remembers.
        pair.near->request_readable(); // nobody has read yet, so this is known at once
        EXPECT_TRUE(calling_fiber().has_messages());
    });
}

TEST(tcp_socket, tells_why_it_cannot_connect) {
    run_in_fiber([] {
        const silent_server_t silent;
        const struct {
            const char* why;
            ip_address_t address;
            uint16_t port;
            uint32_t time;
            result_t result;
        } cases[] = {
            {"refused", loopback, 1, enough_time, refused},
            {"unreachable", ipv4_t(224, 0, 0, 1), 80, 0, {result_category_t::posix, ENETUNREACH}},
            {"no answer", loopback, silent.port(), 50, result_timeout},
            {"no address", ipv4_t(), 80, 0, result_invalid_address},
            {"no address", ipv6_t(), 80, 0, result_invalid_address},
        };
        // One socket goes through all the cases, so each failure must also leave it fit for the
        // next connect.
        const auto socket = make_ref<tcp_socket_t>();
        EXPECT_EQ(socket->reconnect(enough_time), result_invalid_state);
        for (const auto& c : cases) {
            SCOPED_TRACE(c.why);
            EXPECT_EQ(socket->connect(c.address, c.port, c.time), c.result);
            EXPECT_FALSE(socket->is_open());
        }
        // Starts at 1 to prove that a failing write sets it to 0, and doesn't just leave it alone.
        uint32_t count = 1;
        EXPECT_EQ(socket->write(bytes_of("x"), count), result_closed);
        EXPECT_EQ(count, 0u);
    });
}

TEST(tcp_socket, keeps_other_messages_while_it_connects) {
    run_in_fiber([] {
        const silent_server_t server;
        // Posted before the connect, which waits in this same fiber: it must neither swallow these
        // messages nor change their order.
        for (int i = 1; i <= 3; ++i)
            calling_fiber().post(make_ref<fiber::number_msg_t>(i));
        const auto socket = make_ref<tcp_socket_t>();
        EXPECT_EQ(socket->connect(loopback, server.port(), 50), result_timeout);
        for (int i = 1; i <= 3; ++i)
            EXPECT_EQ(fiber::value_of(fiber::fiber_receive()), i);
    });
}

TEST(tcp_socket, gives_up_when_its_fiber_is_to_end) {
    result_t result;
    // Starts as true, so the check at the end also fails if the client never gets past its
    // connect.
    bool is_open = true;
    run_in_fiber([&] {
        const silent_server_t server;
        const auto client = fiber_spawn([&] {
            const auto socket = make_ref<tcp_socket_t>();
            const ipv6_t second = {{0x20, 1, 0xD, 0xB8}}; // must not be tried any more
            result = socket->connect(loopback, second, server.port(), enough_time);
            is_open = socket->is_open();
        });
        // Lets the client get into its connect, where the silent server holds it until quit()
        // arrives.
        fiber::fiber_sleep(20);
        client->quit();
    });
    EXPECT_EQ(result, result_quit);
    EXPECT_FALSE(is_open);
}

TEST(tcp_socket, connects_again_to_where_it_was_and_forgets_what_came_before) {
    run_in_fiber([] {
        const test_listener_t listener;
        const auto socket = make_ref<tcp_socket_t>();
        ASSERT_EQ(socket->connect(loopback, listener.port, enough_time), result_success);
        {
            const auto first = listener.accept();
            EXPECT_EQ(stream_write_all(*first, bytes_of("old")), result_success);
            // Leaves a notice for the old connection behind, and unread bytes with it. The
            // reconnect has to drop both, or the fiber would take the notice for one about the new
            // connection.
            socket->request_readable();
            fiber::fiber_sleep(20);
        }
        ASSERT_EQ(socket->reconnect(enough_time), result_success);
        const auto second = listener.accept();
        EXPECT_FALSE(calling_fiber().has_messages());
        EXPECT_EQ(stream_write_all(*second, bytes_of("new")), result_success);
        uint8_t text[3];
        EXPECT_EQ(stream_read_exact(*socket, text, enough_time), result_success);
        EXPECT_EQ(text_of(text), "new");
    });
}

TEST(tcp_socket, falls_back_to_the_other_address_and_returns_there) {
    run_in_fiber([] {
        ipv6_t here;
        here.bytes[15] = 1;
        const auto server = make_ref<tcp_socket_t>();
        if (!server->listen(here, 0).is_success())
            GTEST_SKIP() << "this computer has no IPv6";
        ip_address_t address;
        uint16_t port = 0;
        ASSERT_TRUE(server->local_address(address, port));

        const auto socket = make_ref<tcp_socket_t>();
        constexpr ipv4_t nobody(127, 0, 0, 9); // other tests may have that port of the usual address
        ASSERT_EQ(socket->connect(nobody, here, port, enough_time), result_success);
        EXPECT_TRUE(socket->peer_address(address, port));
        EXPECT_EQ(address, ip_address_t(here));
        EXPECT_EQ(socket->reconnect(enough_time), result_success);

        const silent_server_t silent; // it costs half of the time
        const auto other = make_ref<tcp_socket_t>();
        // The same port number at ::1 doesn't clash with the silent server's, which is bound to
        // 127.0.0.1. Of the 2000 ms, the silent address may use up 1000, and the rest must do for
        // this one.
        ASSERT_TRUE(other->listen(here, silent.port()).is_success());
        EXPECT_EQ(socket->connect(loopback, here, silent.port(), 2000), result_success);
    });
}

TEST(tcp_socket, connects_to_a_host_by_its_name) {
    run_in_fiber([] {
        const test_listener_t listener;
        const auto socket = make_ref<tcp_socket_t>();
        EXPECT_EQ(socket->connect_host("localhost", listener.port, false, enough_time), result_success);
        EXPECT_EQ(socket->connect_host("::1", listener.port, false, enough_time), result_invalid_address);
        const result_t tried = socket->connect_host("::1", listener.port, true, enough_time);
        // The category alone shows that a connection was really tried. The exact error is left
        // open, since a computer without IPv6 gives another one than a refusal.
        EXPECT_EQ(tried.category, result_category_t::posix); // nobody listens there
    });
}

TEST(tcp_socket, tells_of_one_pending_connection_for_each_that_is_accepted) {
    run_in_fiber([] {
        const test_listener_t listener;
        raw_peer_t first(listener.port), second(listener.port);
        ASSERT_EQ(stream_wait_for<accept_msg_t>(*listener.socket, enough_time), result_success);
        // The second caller is waiting already, but isn't told of until the first has been
        // accepted.
        EXPECT_EQ(stream_wait_for<accept_msg_t>(*listener.socket, 50), result_timeout);

        const auto socket = make_ref<tcp_socket_t>();
        ASSERT_EQ(socket->accept(*listener.socket), result_success);
        ASSERT_EQ(stream_wait_for<accept_msg_t>(*listener.socket, enough_time), result_success);
        ASSERT_EQ(socket->accept(*listener.socket), result_success);
        // The queue is empty now, and accept() returns instead of waiting. The failure also closes
        // the connection that the socket had from the accept before.
        EXPECT_EQ(socket->accept(*listener.socket), result_t(result_category_t::posix, EAGAIN));
        EXPECT_FALSE(socket->is_open());
        EXPECT_EQ(socket->accept(*make_ref<tcp_socket_t>()), result_not_supported);
    });
}

// While the connections that the last one has closed fade away. Nobody else gets the port meanwhile.
TEST(tcp_socket, listens_again_where_a_service_has_just_ended) {
    run_in_fiber([] {
        uint16_t port = 0;
        {
            const test_listener_t listener;
            port = listener.port;
            const auto client = make_ref<tcp_socket_t>(), second = make_ref<tcp_socket_t>();
            ASSERT_EQ(client->connect(loopback, port, enough_time), result_success);
            // The service closes first, so the lingering remains of the connection stay on its
            // side and hold its port. Had the client closed first, they would be on the client's
            // port and prove nothing.
            listener.accept()->close();
            uint8_t byte = 0;
            EXPECT_EQ(stream_read_exact(*client, {&byte, 1}, enough_time), result_closed);
            // As long as the first listener is open, the port stays its own; only what is left of
            // closed connections may be overridden.
            EXPECT_EQ(second->listen(loopback, port), result_t(result_category_t::posix, EADDRINUSE));
        }
        EXPECT_EQ(make_ref<tcp_socket_t>()->listen(loopback, port), result_success);
    });
}

// The system would tell of him without pause.
TEST(tcp_socket, tells_of_a_caller_again_who_comes_when_no_descriptor_is_left) {
    run_in_fiber([] {
        const test_listener_t listener;
        const auto caller = make_ref<tcp_socket_t>(), socket = make_ref<tcp_socket_t>();
        ASSERT_EQ(caller->connect(loopback, listener.port, enough_time), result_success);
        const auto next_call = [&](uint32_t ms) {
            return stream_wait_for<accept_msg_t>(*listener.socket, ms);
        };
        ASSERT_EQ(next_call(enough_time), result_success);

        rlimit limit{};
        getrlimit(RLIMIT_NOFILE, &limit);
        // Only the soft limit drops to 0: descriptors already open go on working, but no new one
        // can be made. The hard limit stays, so the old value can be set again without privileges.
        const rlimit none{0, limit.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        const result_t result = socket->accept(*listener.socket);
        setrlimit(RLIMIT_NOFILE,
                  &limit); // at once: the sanitizer needs descriptors, too, to look at an object
        EXPECT_EQ(result, errno_to_result(EMFILE));
        // The caller is still in the system's queue, so without a pause the notice would come
        // again at once. 200 ms lie well within the pause of a second, after which the same caller
        // can be accepted.
        EXPECT_EQ(next_call(200), result_timeout);
        ASSERT_EQ(next_call(enough_time), result_success);
        EXPECT_EQ(socket->accept(*listener.socket), result_success);
    });
}

TEST(tcp_socket, works_without_standard_input) { // whose number the next descriptor gets
    run_in_fiber([] {
        const int input = dup(STDIN_FILENO);
        // The system hands out the lowest free number, so the next descriptor is 0. It must count
        // as valid, and not as none.
        close(STDIN_FILENO);
        {
            // In a scope of its own, so that the pair is closed before dup2() puts the old input
            // back; otherwise that would replace one of its sockets.
            const socket_pair_t pair;
            EXPECT_EQ(stream_write_all(*pair.near, bytes_of("hello")), result_success);
            uint8_t text[5];
            EXPECT_EQ(stream_read_exact(*pair.far, text, enough_time), result_success);
        }
        // If there was no standard input to begin with, dup() gave -1 and there is nothing to put
        // back.
        if (input >= 0) {
            dup2(input, STDIN_FILENO);
            close(input);
        }
    });
}

TEST(tcp_socket, applies_its_options_to_each_connection) {
    run_in_fiber([] {
        const test_listener_t listener;
        const auto socket = make_ref<tcp_socket_t>();
        // Set before there is a connection, so the values must be kept and applied on connect. In
        // whole seconds, 900 ms is raised to the least of 1, and 3500 ms is cut to 3.
        socket->set_keepalive(true, 900, 3500);
        // The socket doesn't give out its descriptor, so the test finds the lowest free number and
        // relies on connect() taking it first.
        const int next = dup(STDOUT_FILENO); // the number that the socket will have
        close(next);
        ASSERT_EQ(socket->connect(loopback, listener.port, enough_time), result_success);
        const auto option = [next](int level, int name) {
            int value = -1;
            socklen_t size = sizeof(value);
            EXPECT_EQ(getsockopt(next, level, name, &value, &size), 0);
            return value;
        };
        EXPECT_EQ(option(SOL_SOCKET, SO_KEEPALIVE), 1);
        EXPECT_EQ(option(IPPROTO_TCP, TCP_KEEPIDLE), 1);
        EXPECT_EQ(option(IPPROTO_TCP, TCP_KEEPINTVL), 3);
        // One idle second and ten probes 3 seconds apart: 1000 + 10 * 3000 = 31000 ms. It is made
        // from the rounded values, not from the 900 and 3500 that were passed in.
        EXPECT_EQ(option(IPPROTO_TCP, TCP_USER_TIMEOUT), 31000); // as long, while data are under way
        EXPECT_EQ(option(IPPROTO_TCP, TCP_NODELAY), 1);
    });
}

} // namespace
} // namespace vorlix
