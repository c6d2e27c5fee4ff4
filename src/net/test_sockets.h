#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "actor/test_run.h"
#include "base/names.h"
#include "net/tcp_socket.h"

namespace vorlix {

using fiber::run_in_fiber;

inline constexpr ipv4_t loopback{127, 0, 0, 1};
inline constexpr uint32_t enough_time = 180000; // where a test only waits for what has to come

// A server for a test to connect to, at a port that the system chooses.
struct test_listener_t {
    explicit test_listener_t(const ip_address_t& local = loopback) {
        EXPECT_EQ(socket->listen(local, 0), result_success);
        EXPECT_TRUE(socket->local_address(address, port));
    }
    ref_ptr<tcp_socket_t> accept() const {
        const auto accepted = make_ref<tcp_socket_t>();
        EXPECT_EQ(stream_wait_for<accept_msg_t>(*socket, enough_time), result_success);
        EXPECT_EQ(accepted->accept(*socket), result_success);
        return accepted;
    }

    const ref_ptr<tcp_socket_t> socket = make_ref<tcp_socket_t>();
    ip_address_t address;
    uint16_t port = 0;
};

// Two ends of a TCP connection, which both belong to the calling fiber.
struct socket_pair_t {
    socket_pair_t() {
        const test_listener_t listener;
        EXPECT_EQ(near->connect(listener.address, listener.port, enough_time), result_success);
        far = listener.accept();
    }

    const ref_ptr<tcp_socket_t> near = make_ref<tcp_socket_t>();
    ref_ptr<tcp_socket_t> far;
};

inline std::vector<uint8_t> mixed_bytes(size_t count) {
    std::vector<uint8_t> bytes(count);
    uint32_t state = 1;
    for (uint8_t& byte : bytes)
        byte = static_cast<uint8_t>((state = state * 1664525 + 1013904223) >> 24);
    return bytes;
}

} // namespace vorlix
