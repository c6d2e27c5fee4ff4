#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <atomic>
#include <deque>
#include <memory>
#include <thread>

#include "net/test_sockets.h"
#include "security/rights.h"
#include "session/service/test_session.h"
#include "tunnels/port_forwarding.h"
#include "tunnels/tunnel_records.h"
#include "tunnels/vpn.h"
#include "tunnels/vpn_records.h"

// For tests only.
namespace app {

// --- Programs, which know nothing of tunnels. They block, on threads of their own.

class plain_socket_t {
public:
    explicit plain_socket_t(int fd = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) : handle_(fd) {
        const timeval patience{.tv_sec = 180, .tv_usec = 0}; // nothing hangs for ever
        setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
        setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof(patience));
    }
    bool connect(uint16_t port, ipv4_t to = vorlix::loopback) const {
        const sockaddr_in address = at(port, to);
        return ::connect(fd(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
    }
    uint16_t listen(uint16_t port = 0, ipv4_t local = vorlix::loopback) const {
        const int on = 1;
        setsockopt(fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
        sockaddr_in address = at(port, local);
        socklen_t size = sizeof(address);
        EXPECT_EQ(::bind(fd(), reinterpret_cast<sockaddr*>(&address), size), 0);
        EXPECT_EQ(::listen(fd(), 600), 0);
        getsockname(fd(), reinterpret_cast<sockaddr*>(&address), &size);
        return ntohs(address.sin_port);
    }
    std::unique_ptr<plain_socket_t> accept() const {
        const int accepted = ::accept4(fd(), nullptr, nullptr, SOCK_CLOEXEC);
        return accepted < 0 ? nullptr : std::make_unique<plain_socket_t>(accepted);
    }
    bool write(std::span<const uint8_t> bytes) const {
        while (!bytes.empty()) {
            const ssize_t n = ::send(fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (n <= 0)
                return false;
            bytes = bytes.subspan(static_cast<size_t>(n));
        }
        return true;
    }
    // Up to the end, which may be an error: then the last byte is missing.
    std::vector<uint8_t> read_all(bool* is_clean = nullptr, uint32_t pause_ms = 0) const {
        std::vector<uint8_t> all;
        std::vector<uint8_t> part(100000);
        ssize_t n = 0;
        while ((n = ::recv(fd(), part.data(), part.size(), 0)) > 0) {
            all.insert(all.end(), part.begin(), part.begin() + n);
            if (pause_ms)
                std::this_thread::sleep_for(std::chrono::milliseconds(pause_ms));
        }
        if (is_clean)
            *is_clean = n == 0;
        return all;
    }
    void end() const { ::shutdown(fd(), SHUT_WR); }
    void reset() {
        const linger now{.l_onoff = 1, .l_linger = 0};
        setsockopt(fd(), SOL_SOCKET, SO_LINGER, &now, sizeof(now));
        handle_.close();
    }
    void stop() const { ::shutdown(fd(), SHUT_RDWR); } // whoever waits in it returns
    int fd() const { return handle_.fd(); }

private:
    static sockaddr_in at(uint16_t port, ipv4_t host) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(host.value());
        address.sin_port = htons(port);
        return address;
    }
    fd_handle_t handle_;
};

// Serves each connection on a thread.
class server_t {
public:
    explicit server_t(callable_t<void(plain_socket_t&)> serve, ipv4_t local = vorlix::loopback)
        : port(listener_.listen(0, local)) {
        thread_ = std::thread([this, serve] {
            while (!is_stopping_) {
                auto socket = listener_.accept();
                if (!socket)
                    continue;
                ++accepted;
                serving_.emplace_back(
                    [serve, socket = std::shared_ptr(std::move(socket))] { serve(*socket); });
            }
        });
    }
    ~server_t() {
        is_stopping_ = true;
        listener_.stop();
        thread_.join();
        for (std::thread& thread : serving_)
            thread.join();
    }

private:
    plain_socket_t listener_;
    std::atomic<bool> is_stopping_ = false;
    std::thread thread_;
    std::deque<std::thread> serving_;

public:
    const uint16_t port;
    std::atomic<int> accepted = 0;
};

// While the program runs, so do the fibers.
inline void run_program(const callable_t<void()>& call) {
    std::atomic<bool> is_done = false;
    std::thread thread([&] {
        call();
        is_done = true;
    });
    while (!is_done && fiber::fiber_sleep(1))
        ;
    thread.join();
}

// Nobody else is given it for a minute, in which the system remembers a connection that has ended there.
inline uint16_t free_port() {
    const plain_socket_t listener, program;
    const uint16_t port = listener.listen();
    EXPECT_TRUE(program.connect(port) && listener.accept()); // whose end is the first to close
    return port;
}

// --- A session whose viewer has rules

inline permission_map_t<peer::feature_state_t> tell_service(test_process_t& backend, bool on,
                                                            local::permissions_t::reason_t reason) {
    local::permissions_t permissions;
    permissions.reason = reason;
    for (const permission_id_t permission : {permission_id_t::tcp_tunnel, permission_id_t::vpn}) {
        permissions.states[permission].set_allowed(on);
        permissions.states[permission].set_enabled(true);
    }
    backend.send(permissions);
    return permissions.states;
}

inline void allow(test_process_t& backend, bool on, local::permissions_t::reason_t reason) {
    const auto states = tell_service(backend, on, reason);
    for (const permission_id_t permission : {permission_id_t::tcp_tunnel, permission_id_t::vpn}) {
        peer::permission_t told;
        told.feature = right_of(permission).code;
        told.state = states[permission];
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        prot_write_typed(told, writer);
        local::session_forward_t forward;
        forward.record = blob_t(bytes.unread());
        forward.channel = told.channel();
        backend.send(forward);
    }
}

inline tunnel_config_t::entry_t rule(uint16_t from, uint16_t to, const char* host = "localhost") {
    return {from, endpoint_t(host, to)};
}

// The host's user lets the viewer in.
inline void admit(test_process_t& backend, bool has_right = true) {
    allow(backend, has_right, local::permissions_t::reason_t::accepted);
    EXPECT_TRUE(backend.receive<local::admission_t>());
    local::backend_ready_t ready;
    ready.program = peer::own_version_record();
    backend.send(ready);
    allow(backend, has_right, local::permissions_t::reason_t::changed);
}

struct tunnel_viewer_t {
    explicit tunnel_viewer_t(const vorlix::endpoint_t& host) {
        service.feature_makers.insert(service.feature_makers.end(), {port_forwarding(), vpn()});
        frontend = service.call(host);
        frontend->port().records().set<local::tunnel_ports_t>();
        frontend->port().records().set<local::vpn_news_t>();
    }
    void set_rules(array_t<tunnel_config_t::entry_t> forward,
                   array_t<tunnel_config_t::entry_t> backward = {}) const {
        local::tunnel_rules_t rules;
        rules.config.forward = std::move(forward);
        rules.config.backward = std::move(backward);
        frontend->send(rules);
    }
    ref_ptr<local::tunnel_ports_t> ports(uint32_t ms = enough_time) const {
        return frontend->receive<local::tunnel_ports_t>(ms);
    }

    test_service_t service;
    test_process_ptr_t frontend;
};

struct tunnel_host_t {
    tunnel_host_t() {
        service.feature_makers.insert(service.feature_makers.end(), {port_forwarding(), vpn()});
    }
    test_service_t service;
};

struct two_computers_t : tunnel_host_t, tunnel_viewer_t {
    explicit two_computers_t(bool has_right = true)
        : tunnel_viewer_t(tunnel_host_t::service.address()), backend(tunnel_host_t::service.next_process()) {
        admit(*backend, has_right);
        EXPECT_TRUE(frontend->receive<local::session_start_t>());
    }
    test_process_ptr_t backend;
};

// --- Peers that are not like this one

// An end of a session that the test plays, record by record. Its line ends before what it is made of.
struct played_end_t {
    template <class Record>
    ref_ptr<Record> receive(uint32_t ms = enough_time) {
        const auto got = fiber::fiber_wait_if(
            [&](const fiber::msg_t& message) { return bool(vorlix::record_cast<Record>(message, *line)); },
            ms);
        return got.message ? vorlix::record_cast<Record>(*got.message, *line) : nullptr;
    }
    void tell(const peer::record_t& record) { line->write_packet(record, record.channel()); }

    ref_ptr<vorlix::channel_stream_t> line;
};

struct played_host_t : played_end_t {
    ~played_host_t() { line = nullptr; }
    played_host_t() {
        viewer.feature_makers.insert(viewer.feature_makers.end(), {port_forwarding(), vpn()});
        host.node.take_calls();
        frontend = viewer.call(host.address());
        frontend->port().records().set<local::tunnel_ports_t>();
        frontend->port().records().set<local::vpn_news_t>();
        line = make_ref<vorlix::channel_stream_t>(vorlix::accept(host.node));
        prot_registry_t& records = line->records();
        records.set<peer::request_t>();
        records.set<peer::tunnel_connect_t>();
        records.set<peer::tunnel_data_t>();
        records.set<peer::tunnel_close_t>();
        records.set<peer::tunnel_config_t>();
        records.set<peer::vpn_control_t>();
        records.set<peer::vpn_data_t>();
        EXPECT_TRUE(receive<peer::request_t>());
        tell(peer::welcome_t());
        tell(peer::version_t());
        EXPECT_TRUE(frontend->receive<local::session_start_t>());
        for (const permission_id_t permission : {permission_id_t::tcp_tunnel, permission_id_t::vpn}) {
            peer::permission_t right;
            right.feature = right_of(permission).code;
            right.state.set_allowed(true);
            right.state.set_enabled(true);
            tell(right);
        }
    }
    // Takes the viewer's rules, and returns them as he means them.
    tunnel_config_t acknowledge() {
        const auto request = receive<peer::tunnel_config_t>();
        EXPECT_TRUE(request);
        peer::tunnel_config_t answer;
        answer.kind = peer::tunnel_config_t::acknowledge;
        answer.config = request->config.mirrored();
        tell(answer);
        return answer.config;
    }
    void set_rules(const tunnel_config_t& config) {
        local::tunnel_rules_t rules;
        rules.config = config;
        frontend->send(rules);
    }
    void tell_data(uint64_t connection, uint32_t number, std::span<const uint8_t> bytes) {
        peer::tunnel_data_t data;
        data.connection = connection;
        data.number = number;
        data.data = blob_t(bytes);
        tell(data);
    }
    void close(uint64_t connection) {
        peer::tunnel_close_t record;
        record.connection = connection;
        tell(record);
    }

    test_service_t viewer;
    vorlix::test_node_t host;
    test_process_ptr_t frontend;
};

struct played_viewer_t : played_end_t {
    ~played_viewer_t() { line = nullptr; }
    explicit played_viewer_t(const vorlix::endpoint_t& host) {
        const auto connection = vorlix::call(viewer.node, host);
        EXPECT_EQ(vorlix::wait_for_connection(*connection), result_success);
        line = make_ref<vorlix::channel_stream_t>(connection);
        prot_registry_t& records = line->records();
        records.set<peer::version_t>();
        records.set<peer::tunnel_config_t>();
        records.set<peer::tunnel_close_t>();
        records.set<peer::vpn_control_t>();
    }

    vorlix::test_node_t viewer;
};

} // namespace app
