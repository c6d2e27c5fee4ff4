// Many peers at once, each with full traffic both ways over TCP or TLS, until one end goes. PEERS=1000 in the
// environment tries as many, and SEED=2 others.

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "base/bytes/reader.h"
#include "net/packet_stream.h"
#include "net/test_identity.h"
#include "net/test_network.h"
#include "net/test_sockets.h"
#include "net/tls_stream.h"

namespace vorlix {
namespace {

using fiber::fiber_spawn;

enum class leaves_t { never, with_a_farewell, at_once };

struct life_t {
    leaves_t leaves = leaves_t::never;
    uint32_t notices = 0; // until then
};

struct end_t {
    uint32_t sent = 0;
    uint32_t received = 0;
    bool has_farewell = false; // with the number of all packets before it
    result_t result;           // how the connection has ended for who stays
};

std::vector<uint8_t> packet(uint32_t number) {
    std::vector<uint8_t> bytes(4 + number * 7919 % 40000, static_cast<uint8_t>(number));
    for (int i = 0; i < 4; ++i)
        bytes[i] = static_cast<uint8_t>(number >> 8 * i);
    return bytes;
}

std::vector<uint8_t> farewell(uint32_t number) {
    std::vector<uint8_t> bytes = {'b', 'y', 'e'};
    bytes.push_back(static_cast<uint8_t>(number));
    bytes.resize(50000, static_cast<uint8_t>(number >> 8));
    return bytes;
}

// Sends without pause, and reads all that comes, until it leaves or the other end has gone.
end_t live(ref_ptr<stream_t> connection, const life_t& life) {
    const auto stream = make_ref<packet_stream_t>(std::move(connection));
    end_t end;
    stream->set_reading(true);
    stream->request_writable();
    for (uint32_t notices = 0;; ++notices) {
        if (life.leaves == leaves_t::at_once && notices >= life.notices)
            return end;
        const auto got = fiber::fiber_wait_for<packet_msg_t, writable_msg_t, close_msg_t, error_msg_t>(
            *stream, enough_time);
        if (!got.message) {
            ADD_FAILURE() << "nothing comes any more";
            return end;
        }
        if (const auto* const received = got.as<packet_msg_t>()) {
            if (received->bytes == blob_t(farewell(end.received)))
                end.has_farewell = true;
            else
                EXPECT_TRUE(received->bytes == blob_t(packet(end.received++)));
        } else if (got.as<close_msg_t>()) {
            end.result = result_closed;
            return end;
        } else if (const auto* const error = got.as<error_msg_t>()) {
            end.result = error->result;
            return end;
        } else if (life.leaves == leaves_t::with_a_farewell && notices >= life.notices) {
            (void)stream->send(farewell(end.sent));
            stream->request_writable();
            const auto sent =
                fiber::fiber_wait_for<writable_msg_t, close_msg_t, error_msg_t>(*stream, enough_time);
            EXPECT_TRUE(sent.message);
            return end;
        } else {
            for (int i = 0; i < 5 && stream->send(packet(end.sent)).is_success(); ++i)
                ++end.sent;
            stream->request_writable();
        }
    }
}

class peers_t {
public:
    void meet(const life_t& near_life, const life_t& far_life, bool is_encrypted) {
        ref_ptr<stream_t> near_socket, far_socket;
        {
            const socket_pair_t pair;
            near_socket = pair.near;
            far_socket = pair.far;
        }
        near_socket->unbind_loop();
        end_t near;
        const auto client = fiber_spawn([&] {
            near_socket->bind_current_loop();
            near = begin(std::move(near_socket), true, near_life, is_encrypted);
        });
        client->watch();
        const end_t far = begin(std::move(far_socket), false, far_life, is_encrypted);
        EXPECT_TRUE(fiber::fiber_wait_for<fiber::quit_info_msg_t>(*client, 2 * enough_time).message);
        check(near, far, near_life, far_life);
        check(far, near, far_life, near_life);
    }

private:
    end_t begin(ref_ptr<stream_t> socket, bool is_client, const life_t& life, bool is_encrypted) const {
        if (!is_encrypted)
            return live(std::move(socket), life);
        const auto encrypted = make_ref<tls_stream_t>(*credentials_);
        encrypted->set_base(std::move(socket));
        EXPECT_EQ(encrypted->start(is_client, enough_time), result_success);
        return live(encrypted, life);
    }
    static void check(const end_t& end, const end_t& other, const life_t& life, const life_t& other_life) {
        EXPECT_LE(end.received, other.sent);
        if (life.leaves == leaves_t::never && other_life.leaves == leaves_t::with_a_farewell) {
            EXPECT_TRUE(end.has_farewell) << end.result.to_string().c_str();
            EXPECT_EQ(end.received, other.sent);
        }
    }

    const ref_ptr<tls_credentials_t> credentials_ = test_identity_t().credentials();
};

int number_from(const char* variable, int otherwise) {
    const char* const text = std::getenv(variable);
    return text ? std::atoi(text) : otherwise;
}

TEST(peers, get_all_that_was_said_before_one_goes) {
    run_in_fiber([] {
        std::minstd_rand random(number_from("SEED", 1));
        int left = number_from("PEERS", 60);
        peers_t peers;
        const auto any_life = [&](bool may_stay) {
            life_t life;
            life.leaves = static_cast<leaves_t>(random() % (may_stay ? 3 : 2) + !may_stay);
            life.notices = static_cast<uint32_t>(random() % 100);
            return life;
        };
        std::vector<ref_ptr<fiber::fiber_t>> lines;
        for (int i = 0; i < 20; ++i) {
            lines.push_back(fiber_spawn([&] {
                while (left-- > 0) {
                    life_t one = any_life(true), other = any_life(one.leaves != leaves_t::never);
                    if (random() % 2)
                        std::swap(one, other);
                    peers.meet(one, other, random() % 2);
                }
            }));
            lines.back()->watch();
        }
        for (const auto& line : lines)
            fiber::fiber_wait_for<fiber::quit_info_msg_t>(*line);
    });
}

// The end that is left of a connection. The other one's computer has lost the network: it neither says so,
// nor confirms what it gets.
struct lone_end_t {
    explicit lone_end_t(const ip_address_t& address = loopback) {
        const test_listener_t listener(address);
        const int next = dup(STDOUT_FILENO); // the number that the socket will have
        close(next);
        EXPECT_EQ(gone->connect(listener.address, listener.port, enough_time), result_success);
        left = listener.accept();
        left->set_keepalive(true, 1000, 1000);
        sock_filter drop_all[] = {BPF_STMT(BPF_RET | BPF_K, 0)};
        const sock_fprog program = {1, drop_all};
        is_deaf = setsockopt(next, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof(program)) == 0;
        EXPECT_TRUE(is_deaf || errno == EPERM);
    }

    bool is_deaf;
    const ref_ptr<tcp_socket_t> gone = make_ref<tcp_socket_t>();
    ref_ptr<tcp_socket_t> left;
};

constexpr result_t timed_out(result_category_t::posix, ETIMEDOUT);

TEST(peers, are_missed_when_they_vanish_while_data_are_under_way) {
    run_in_fiber([] {
        const lone_end_t end;
        if (!end.is_deaf)
            GTEST_SKIP() << "needs root on this kernel";
        EXPECT_EQ(live(end.left, {}).result, timed_out);
    });
}

// As when a laptop goes on in another network. The other computer may well be there.
TEST(peers, are_missed_in_the_same_way_when_the_own_address_goes) {
    const std::string cable = "&& ip link add near type veth peer name far && ip link set far up && "
                              "ip link set near up && ip address add 10.0.0.1/24 dev near";
    run_in_network("127.0.0.1", cable, [] {
        run_in_fiber([] {
            const lone_end_t end(ipv4_t(10, 0, 0, 1));
            EXPECT_EQ(stream_write_all(*end.left, bytes_of("hello"), enough_time), result_success);
            EXPECT_EQ(std::system("ip address flush dev near"), 0);
            const auto got = fiber::fiber_wait_for<error_msg_t>(*end.left, enough_time);
            ASSERT_TRUE(got.message);
            EXPECT_EQ(got.as<error_msg_t>()->result, timed_out);
        });
    });
}

} // namespace
} // namespace vorlix
