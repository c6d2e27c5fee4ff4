#pragma once

#include <cstdint>

#include "actor/fiber.h"
#include "base/containers/callable.h"
#include "net/tcp_socket.h"

namespace vorlix {

// Takes connections at a port of this computer, for as long as it lives, on a fiber of its own.
class listener_t {
public:
    // For each connection, on a child of that fiber.
    using accepted_t = callable_t<void(ref_ptr<tcp_socket_t>)>;

    // At the first free port of so many. Where that isn't the first one, it tries this again from time to
    // time. on_port hears of the port, after each change, and of 0 when the listener ends.
    listener_t(uint16_t port, uint16_t attempts, accepted_t on_accept, callable_t<void(uint16_t)> on_port,
               uint32_t retry_ms = 60000);
    // At the port of a connection, beside it.
    listener_t(uint16_t shared_port, accepted_t on_accept);
    ~listener_t();
    listener_t(const listener_t&) = delete;
    listener_t& operator=(const listener_t&) = delete;

    uint16_t port() const { return port_; } // 0 while there is none

private:
    void run(uint16_t wanted, uint16_t attempts, uint32_t retry_ms);
    ref_ptr<tcp_socket_t> open(uint16_t port, uint16_t attempts, bool is_shared);
    void set_port(uint16_t port);
    void accept(tcp_socket_t& socket);

    log_source_t log_{"listener"};
    const accepted_t on_accept_;
    const callable_t<void(uint16_t)> on_port_;
    uint16_t port_ = 0;
    result_t last_result_ = result_success; // of a caller
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace vorlix
