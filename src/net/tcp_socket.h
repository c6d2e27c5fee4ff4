#pragma once

#include <sys/types.h>

#include <cstdint>
#include <span>

#include "base/errors/log.h"
#include "base/net/address.h"
#include "base/text/string.h"
#include "base/threads/poller.h"
#include "base/threads/waitable.h"
#include "net/accept_pause.h"
#include "net/stream.h"

namespace vorlix {

struct socket_options_t {
    bool keep_alive = true;
    bool share_port = false;
    uint32_t send_buffer = 4096;         // written, but not sent yet: 16 ms of a line with 2 Mbit/s
    uint32_t keep_alive_idle_ms = 10000; // both count in whole seconds, at least one
    uint32_t keep_alive_interval_ms =
        2000; // until ten probes have no answer: after 30 s the other end is gone
    bool may_stall = false;
};

// The stream at the bottom. Its owner's fiber makes, connects and uses it:
//
//   const auto socket = make_ref<tcp_socket_t>();
//   result_t result = socket->connect(ipv4_t(10, 0, 0, 1), 443, 15000);
//
// or listens, and accepts one connection for each accept_msg_t:
//
//   listener->listen(ipv4_t(127, 0, 0, 1), 8080);
//   while (fiber_wait_for<accept_msg_t>(*listener).message) {
//       const auto socket = make_ref<tcp_socket_t>();
//       if (socket->accept(*listener).is_success())
//           serve(socket);
//   }
//
// Bytes that came before the other end closed or broke the connection can still be read, and only then does
// read() tell the end. An error_msg_t comes unasked when the connection breaks and nothing is left to read.
class tcp_socket_t final : public stream_t {
public:
    tcp_socket_t() = default;
    ~tcp_socket_t() override { close(); }

    // What connects first closes the connection that the socket had. Failures close the socket.
    result_t connect(const ip_address_t& address, uint16_t port, deadline_t deadline);
    // To the first that answers; a zero address is left out.
    result_t connect(ipv4_t ipv4, const ipv6_t& ipv6, uint16_t port, deadline_t deadline);
    result_t connect_host(const string_t& host, uint16_t port, bool allow_ipv6, deadline_t deadline);
    result_t reconnect(deadline_t deadline) override; // result_invalid_state before the first connect

    result_t listen(const ip_address_t& address, uint16_t port); // ipv4_t() and ipv6_t() are any address
    // Where there is no descriptor left, the listener tells of the same caller again after a second.
    result_t accept(tcp_socket_t& listener);

    result_t read(std::span<uint8_t> buffer, uint32_t& count) override;
    result_t write(std::span<const uint8_t> bytes, uint32_t& count) override;
    void request_readable() override;
    void request_writable() override;
    uint64_t bytes_received() const { return incoming_.bytes; }

    bool is_open() const { return socket_.is_valid(); }
    // The other end owes an answer, be it to a keep-alive probe, and hasn't said a word for a second. One
    // that is there answers even when nobody reads.
    bool is_silent() const;
    bool has_bytes_under_way() const; // written, but not confirmed yet by the other end's system
    void close();
    void end_output(); // the other end reads what was written, and then the end; this one still reads
    void abort(); // the other end gets an error, not an end: something is missing. Drops what is under way
    // Then every close is an abort, also that by the system after this process has been killed.
    void set_abort_on_close(bool on);

    // False, and zeros, when there is none.
    bool local_address(ip_address_t& address, uint16_t& port) const;
    bool peer_address(ip_address_t& address, uint16_t& port) const;

    // For the open connection and all later ones. A failure is logged, and the socket stays in use.
    void set_reuse(bool on); // lets others that do so too, of any program of the same user, have the port
    // How soon a vanished end is noticed, whether data are under way or not. One that is there, but lets
    // nothing in for as long, counts as vanished too.
    void set_keepalive(bool on, uint32_t idle_ms, uint32_t interval_ms);
    void set_may_stall(bool on); // one that is there may let nothing in for as long as it likes
    void set_send_buffer(uint32_t bytes);
    void set_bind_port(uint16_t port) { bind_port_ = port; } // from which to connect; 0 is any

private:
    enum class state_t { idle, connecting, connected, listening };
    struct direction_t {
        const uint32_t event;
        bool is_ready = false; // as last seen
        bool is_requested = false;
        uint64_t bytes = 0;
    };

    result_t open(const ip_address_t& local, uint16_t port, state_t state);
    void watch(int descriptor, state_t state);
    void change_interest(uint32_t events, poller_t::change_t change);
    void on_ready(uint32_t events); // outside of all fibers
    void fail(int error);

    result_t moved(ssize_t n, size_t wanted, direction_t& direction, uint32_t& count);
    template <class Notice>
    void request(direction_t& direction);
    template <class Notice>
    void mark_ready(direction_t& direction);

    bool set_option(int level, int option, uint32_t value, const char* name, uint32_t log_level = 4);

    log_source_t log_{"socket"};
    fd_handle_t socket_;
    state_t state_ = state_t::idle;
    direction_t incoming_{poll_read};
    direction_t outgoing_{poll_write};
    socket_options_t options_;
    uint16_t bind_port_ = 0;

    accept_pause_t pause_;

    ip_address_t remote_address_; // of the last connect
    uint16_t remote_port_ = 0;
};

} // namespace vorlix
