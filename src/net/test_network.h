#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <functional>
#include <string>

#include "base/files/test_support.h"
#include "base/names.h"
#include "net/endpoint.h"

// For tests only.
namespace vorlix {

// Runs a test in a process that has a network of its own, as the shell commands lay it out, and nothing in
// /etc but the address of a name server. As the last thing of a test: without root that is skipped.
inline void run_in_network(const std::string& name_server, const std::string& commands,
                           const std::function<void()>& test) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root";
    std::fflush(nullptr);
    base::child_process_t process([&] {
        const std::string setup = "echo 'hosts: dns' >/etc/nsswitch.conf && echo 'nameserver " + name_server +
                                  "\noptions timeout:30 attempts:1' >/etc/resolv.conf && ip link set lo up " +
                                  commands;
        EXPECT_EQ(unshare(CLONE_NEWNET | CLONE_NEWNS), 0);
        EXPECT_EQ(mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
        if (testing::Test::HasFailure())
            return 1;
        EXPECT_EQ(mount("none", "/etc", "tmpfs", 0, nullptr), 0);
        EXPECT_EQ(std::system(setup.c_str()), 0);
        try {
            if (!testing::Test::HasFailure())
                test();
        } catch (const std::exception& exception) { // it would run the other tests in this process too
            ADD_FAILURE() << exception.what();
        }
        std::fflush(nullptr);
        return testing::Test::HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(process.wait(), 0);
}

// Another program's socket, at any free port unless one is given.
class test_peer_t {
public:
    explicit test_peer_t(const char* address = "127.0.0.1", uint16_t port = 0) {
        const sockaddr_in own = to_system(address, port);
        const timeval patience = {.tv_sec = 30, .tv_usec = 0};
        EXPECT_EQ(bind(socket_, reinterpret_cast<const sockaddr*>(&own), sizeof(own)), 0) << address;
        EXPECT_EQ(setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience)), 0);
    }
    ~test_peer_t() { close(socket_); }
    test_peer_t(const test_peer_t&) = delete;
    test_peer_t& operator=(const test_peer_t&) = delete;

    int fd() const { return socket_; }
    endpoint_t endpoint() const {
        sockaddr_in own{};
        socklen_t size = sizeof(own);
        getsockname(socket_, reinterpret_cast<sockaddr*>(&own), &size);
        return from_system(own);
    }

    std::string receive() { // waits for a datagram; "nothing" when none comes
        std::string bytes(65536, 0);
        socklen_t size = sizeof(other_);
        const ssize_t count =
            recvfrom(socket_, bytes.data(), bytes.size(), 0, reinterpret_cast<sockaddr*>(&other_), &size);
        return count < 0 ? "nothing" : bytes.substr(0, count);
    }
    endpoint_t sender() const { return from_system(other_); } // of what was received last

    void send(const endpoint_t& receiver, const std::string& bytes) const {
        const sockaddr_in to = to_system(receiver.host_text().c_str(), receiver.first_port());
        EXPECT_EQ(
            sendto(
                socket_, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof(to)),
            static_cast<ssize_t>(bytes.size()));
    }

private:
    static sockaddr_in to_system(const char* address, uint16_t port) {
        sockaddr_in made{};
        made.sin_family = AF_INET;
        made.sin_port = htons(port);
        inet_pton(AF_INET, address, &made.sin_addr);
        return made;
    }
    static endpoint_t from_system(const sockaddr_in& address) {
        return {ipv4_t(ntohl(address.sin_addr.s_addr)), ntohs(address.sin_port)};
    }

    const int socket_ = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in other_{};
};

} // namespace vorlix
