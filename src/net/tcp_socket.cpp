#include "net/tcp_socket.h"

#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <utility>

#include "actor/scheduler.h"
#include "net/resolver.h"

namespace vorlix {

namespace {

using change_t = poller_t::change_t;

constexpr int backlog = 128;
// No packet is longer than 1280 bytes, which all lines and tunnels of IPv6 have to carry. Many VPNs and DSL
// lines lose the usual ones without a word: then only the small packets of the beginning get through. What
// one end asks for holds in both directions, and costs a hundredth of the line.
constexpr uint32_t longest_segment = 1220;
constexpr uint32_t keep_alive_probes = 10;
constexpr uint32_t linger_ms = 30000;                         // as long as a peer may be silent
constexpr uint32_t first_linger_ms = 5, last_linger_ms = 500; // between two looks at what has left

// An address and port as the system's calls take them.
struct socket_address_t {
    union {
        sockaddr any;
        sockaddr_in ipv4;
        sockaddr_in6 ipv6{};
    };
    socklen_t size = sizeof(ipv6);

    socket_address_t() = default;
    socket_address_t(const ip_address_t& address, uint16_t port) {
        if (address.is_ipv6()) {
            ipv6.sin6_family = AF_INET6;
            ipv6.sin6_port = htons(port);
            std::memcpy(&ipv6.sin6_addr, address.bytes().data(), sizeof(ipv6.sin6_addr));
        } else {
            ipv4.sin_family = AF_INET;
            ipv4.sin_port = htons(port);
            std::memcpy(&ipv4.sin_addr, address.bytes().data(), sizeof(ipv4.sin_addr));
            size = sizeof(ipv4);
        }
    }

    // Where the system's call, getsockname() or getpeername(), finds one for the socket.
    bool read(decltype(getsockname)* call, int descriptor, ip_address_t& address, uint16_t& port) {
        const bool is_found = call(descriptor, &any, &size) == 0;
        address = {};
        port = is_found ? ntohs(ipv4.sin_port) : 0; // at the same place in both
        if (is_found && any.sa_family == AF_INET6) {
            ipv6_t found;
            std::memcpy(found.bytes.data(), &ipv6.sin6_addr, found.bytes.size());
            address = found;
        } else if (is_found) {
            address = ipv4_t(ntohl(ipv4.sin_addr.s_addr));
        }
        return is_found;
    }
};

bool has_unconfirmed_bytes(int descriptor) {
    int count = 0;
    tcp_info info{}; // a broken connection still counts what it had
    socklen_t size = sizeof(info);
    return ::ioctl(descriptor, SIOCOUTQ, &count) == 0 && count > 0 &&
           getsockopt(descriptor, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 && info.tcpi_state != TCP_CLOSE;
}

// The system gives up a connection that has stood only when nothing has come through for too long. But then
// it tells the last trouble on the way, where it knows one: that no route begins at an address that has gone.
int reason_of_break(int error) {
    return error == ENETUNREACH || error == EHOSTUNREACH ? ETIMEDOUT : error;
}

// False when the other end sends no more.
bool discard_input(int descriptor, bool& has_come) {
    ssize_t n = 1;
    for (int i = 0; i < 64 && n > 0; ++i) {
        n = ::recv(descriptor, nullptr, 1 << 20, MSG_TRUNC);
        has_come |= n > 0;
    }
    return n > 0 || (n < 0 && errno == EAGAIN);
}

// Closing a socket into which the other end still sends resets the connection, and what that hasn't got yet
// is lost: a farewell, for instance. So its bytes are taken for a while, and dropped.
void close_when_sent(fiber::scheduler_t& scheduler, int descriptor) {
    ::shutdown(descriptor, SHUT_WR);
    fiber::fiber_create(scheduler, [socket = std::make_shared<fd_handle_t>(descriptor)] {
        uint32_t pause = first_linger_ms;
        for (const deadline_t end(linger_ms); end.left() > 0 && has_unconfirmed_bytes(socket->fd());) {
            bool has_come = false;
            if (!discard_input(socket->fd(), has_come) || !fiber::fiber_sleep(pause))
                return;
            pause = has_come ? first_linger_ms : std::min(2 * pause, last_linger_ms);
        }
    });
}

} // namespace

result_t tcp_socket_t::connect(const ip_address_t& address, uint16_t port, deadline_t deadline) {
    check_thread();
    if (address.is_zero())
        return result_invalid_address;
    remote_address_ = address;
    remote_port_ = port;
    const ip_address_t any = address.is_ipv6() ? ip_address_t(ipv6_t()) : ip_address_t();
    result_t result = open(any, bind_port_, state_t::connecting);
    if (result.is_success()) {
        const bool is_own_computer = !address.is_ipv6() && address.bytes()[0] == 127;
        if (!is_own_computer)
            set_option(IPPROTO_TCP, TCP_MAXSEG, longest_segment, "TCP_MAXSEG");
        const socket_address_t remote(address, port);
        const bool is_begun = ::connect(socket_.fd(), &remote.any, remote.size) == 0 || errno == EINPROGRESS;
        result = is_begun ? stream_wait_for<connect_msg_t>(*this, deadline) : errno_to_result(errno);
    }
    if (!result.is_success())
        close();
    return result;
}

result_t tcp_socket_t::connect(ipv4_t ipv4, const ipv6_t& ipv6, uint16_t port, deadline_t deadline) {
    // Where all that leaves by IPv4 is lost without a word, there has to be time for the other way.
    const bool is_shared = !deadline.is_never() && !ipv6.is_unspecified();
    const deadline_t first = is_shared ? deadline_t(std::max(deadline.left() / 2, 1u)) : deadline;
    const result_t result = connect(ipv4, port, first);
    if (result.is_success() || result == result_quit || ipv6.is_unspecified())
        return result;
    return connect(ipv6, port, deadline);
}

result_t tcp_socket_t::connect_host(const string_t& host, uint16_t port, bool allow_ipv6,
                                    deadline_t deadline) {
    ipv4_t ipv4;
    ipv6_t ipv6;
    const result_t result = dns_resolve(host, ipv4, ipv6, deadline);
    return result.is_success() ? connect(ipv4, allow_ipv6 ? ipv6 : ipv6_t(), port, deadline) : result;
}

result_t tcp_socket_t::reconnect(deadline_t deadline) {
    return remote_address_.is_zero() ? result_invalid_state
                                     : connect(remote_address_, remote_port_, deadline);
}

result_t tcp_socket_t::listen(const ip_address_t& address, uint16_t port) {
    check_thread();
    options_.keep_alive = false;
    result_t result = open(address, port, state_t::listening);
    if (result.is_success() && ::listen(socket_.fd(), backlog) < 0)
        result = errno_to_result(errno);
    if (!result.is_success())
        close();
    return result;
}

result_t tcp_socket_t::accept(tcp_socket_t& listener) {
    close();
    if (listener.state_ != state_t::listening)
        return result_not_supported;
    listener.change_interest(poll_read, change_t::add);
    const int descriptor = ::accept4(listener.socket_.fd(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (descriptor < 0) {
        const int error = errno;
        if (accept_pause_t::is_needed(error))
            listener.pause_.begin(listener.scheduler(), listener.socket_);
        return errno_to_result(error);
    }
    watch(descriptor, state_t::connected);
    mark_ready<writable_msg_t>(outgoing_);
    return result_success;
}

// Notices of an earlier connection would be taken for those of the new one.
result_t tcp_socket_t::open(const ip_address_t& local, uint16_t port, state_t state) {
    close();
    purge();
    const int descriptor = ::socket(
        local.is_ipv6() ? AF_INET6 : AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP);
    if (descriptor < 0)
        return errno_to_result(errno);
    watch(descriptor, state);
    // Else a restarted service can't listen while the connections of the last one fade away, for a minute.
    // The accepted sockets inherit it, which it takes.
    if (state == state_t::listening)
        set_option(SOL_SOCKET, SO_REUSEADDR, 1, "SO_REUSEADDR");
    const socket_address_t address(local, port);
    if ((port || !local.is_zero()) && ::bind(descriptor, &address.any, address.size) < 0)
        return errno_to_result(errno);
    return result_success;
}

void tcp_socket_t::watch(int descriptor, state_t state) {
    socket_.reset(descriptor);
    state_ = state;
    scheduler().watch_add(socket_,
                          state == state_t::connecting ? poll_write : poll_read | poll_error,
                          [this](uint32_t events) { on_ready(events); });
    set_option(IPPROTO_TCP, TCP_NODELAY, 1, "TCP_NODELAY");
    if (options_.share_port)
        set_reuse(true);
    set_keepalive(options_.keep_alive, options_.keep_alive_idle_ms, options_.keep_alive_interval_ms);
    set_send_buffer(options_.send_buffer);
}

void tcp_socket_t::close() {
    if (!is_open())
        return;
    pause_.end();
    scheduler().watch_remove(socket_);
    if (state_ == state_t::connected && has_unconfirmed_bytes(socket_.fd()))
        close_when_sent(scheduler(), socket_.release());
    ::shutdown(socket_.fd(), SHUT_RDWR);
    socket_.close();
    state_ = state_t::idle;
    incoming_.is_ready = incoming_.is_requested = outgoing_.is_ready = outgoing_.is_requested = false;
}

void tcp_socket_t::end_output() {
    if (is_open())
        ::shutdown(socket_.fd(), SHUT_WR);
}

void tcp_socket_t::abort() {
    if (!is_open())
        return;
    set_abort_on_close(true);
    scheduler().watch_remove(socket_);
    socket_.close();
    state_ = state_t::idle;
    incoming_.is_ready = incoming_.is_requested = outgoing_.is_ready = outgoing_.is_requested = false;
}

void tcp_socket_t::set_abort_on_close(bool on) {
    const linger option{.l_onoff = on, .l_linger = 0};
    if (is_open() && setsockopt(socket_.fd(), SOL_SOCKET, SO_LINGER, &option, sizeof(option)) < 0)
        log_write_l4(log_, "SO_LINGER can't be set (%S)", errno_to_result(errno).to_string());
}

result_t tcp_socket_t::read(std::span<uint8_t> buffer, uint32_t& count) {
    count = 0;
    if (!is_open())
        return result_closed;
    if (buffer.empty())
        return result_success;
    const ssize_t n = ::recv(socket_.fd(), buffer.data(), buffer.size(), 0);
    return n == 0 ? result_closed : moved(n, buffer.size(), incoming_, count);
}

result_t tcp_socket_t::write(std::span<const uint8_t> bytes, uint32_t& count) {
    count = 0;
    if (!is_open())
        return result_closed;
    if (bytes.empty())
        return result_success;
    const ssize_t n = ::send(socket_.fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    // Even when all was taken, whether more should follow is another question: see set_send_buffer().
    return moved(n, SIZE_MAX, outgoing_, count);
}

result_t tcp_socket_t::moved(ssize_t n, size_t wanted, direction_t& direction, uint32_t& count) {
    if (n < 0 && errno != EAGAIN)
        return errno_to_result(reason_of_break(errno));
    count = n > 0 ? static_cast<uint32_t>(n) : 0;
    direction.bytes += count;
    if (count < wanted) {
        direction.is_ready = false;
        change_interest(direction.event, change_t::add);
    }
    return result_success;
}

void tcp_socket_t::request_readable() {
    request<readable_msg_t>(incoming_);
}

void tcp_socket_t::request_writable() {
    request<writable_msg_t>(outgoing_);
}

template <class Notice>
void tcp_socket_t::request(direction_t& direction) {
    direction.is_requested = true;
    if (direction.is_ready)
        mark_ready<Notice>(direction);
}

template <class Notice>
void tcp_socket_t::mark_ready(direction_t& direction) {
    direction.is_ready = true;
    if (std::exchange(direction.is_requested, false))
        send<Notice>();
}

void tcp_socket_t::change_interest(uint32_t events, change_t change) {
    scheduler().poll_modify(socket_, events, change);
}

void tcp_socket_t::on_ready(uint32_t events) {
    if (state_ == state_t::listening) {
        change_interest(0, change_t::replace); // until accept()
        return send<accept_msg_t>();
    }
    if (state_ == state_t::connecting) {
        int error = 0;
        socklen_t size = sizeof(error);
        if (getsockopt(socket_.fd(), SOL_SOCKET, SO_ERROR, &error, &size) < 0)
            error = errno;
        if (error)
            return fail(error);
        state_ = state_t::connected;
        change_interest(poll_read | poll_error, change_t::replace);
        send<connect_msg_t>();
        return mark_ready<writable_msg_t>(outgoing_);
    }
    if (events & poll_error) {
        // The connection is gone both ways. What came before can still be read, and reading tells the end.
        uint8_t next = 0;
        if (::recv(socket_.fd(), &next, 1, MSG_PEEK) < 0)
            return fail(reason_of_break(errno));
        change_interest(0, change_t::replace);
        events = poll_read | poll_write;
    }
    change_interest(~events, change_t::keep_only);
    if (events & poll_write)
        mark_ready<writable_msg_t>(outgoing_);
    if (events & poll_read)
        mark_ready<readable_msg_t>(incoming_);
}

void tcp_socket_t::fail(int error) {
    change_interest(0, change_t::replace);
    incoming_.is_ready = outgoing_.is_ready = true; // whoever goes on at once finds that it is closed
    incoming_.is_requested = outgoing_.is_requested = false;
    send<error_msg_t>(errno_to_result(error));
}

bool tcp_socket_t::is_silent() const {
    constexpr uint32_t pause_ms = 1000;
    tcp_info info{};
    socklen_t size = sizeof(info);
    return is_open() && getsockopt(socket_.fd(), IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
           (info.tcpi_retransmits || info.tcpi_probes) && info.tcpi_last_ack_recv >= pause_ms;
}

bool tcp_socket_t::has_bytes_under_way() const {
    return is_open() && has_unconfirmed_bytes(socket_.fd());
}

bool tcp_socket_t::local_address(ip_address_t& address, uint16_t& port) const {
    return socket_address_t().read(::getsockname, socket_.fd(), address, port);
}

bool tcp_socket_t::peer_address(ip_address_t& address, uint16_t& port) const {
    return socket_address_t().read(::getpeername, socket_.fd(), address, port);
}

void tcp_socket_t::set_reuse(bool on) {
    options_.share_port = on;
    if (on)
        set_option(SOL_SOCKET, SO_REUSEADDR, 1, "SO_REUSEADDR");
    set_option(SOL_SOCKET, SO_REUSEPORT, on, "SO_REUSEPORT", 5);
}

void tcp_socket_t::set_keepalive(bool on, uint32_t idle_ms, uint32_t interval_ms) {
    options_.keep_alive = on;
    options_.keep_alive_idle_ms = idle_ms;
    options_.keep_alive_interval_ms = interval_ms;
    const uint32_t idle = std::max(idle_ms / 1000, 1u);
    const uint32_t interval = std::max(interval_ms / 1000, 1u);
    if (set_option(SOL_SOCKET, SO_KEEPALIVE, on, "SO_KEEPALIVE") && on) {
        set_option(IPPROTO_TCP, TCP_KEEPIDLE, idle, "TCP_KEEPIDLE") &&
            set_option(IPPROTO_TCP, TCP_KEEPINTVL, interval, "TCP_KEEPINTVL") &&
            set_option(IPPROTO_TCP, TCP_KEEPCNT, keep_alive_probes, "TCP_KEEPCNT");
    }
    // Probes only look after an idle line. While data are under way, the system would try for 16 minutes.
    set_option(IPPROTO_TCP,
               TCP_USER_TIMEOUT,
               on && !options_.may_stall ? (idle + interval * keep_alive_probes) * 1000 : 0,
               "TCP_USER_TIMEOUT");
}

void tcp_socket_t::set_may_stall(bool on) {
    options_.may_stall = on;
    set_keepalive(options_.keep_alive, options_.keep_alive_idle_ms, options_.keep_alive_interval_ms);
}

// Only what waits to leave counts, as it delays all that is written later. SO_SNDBUF counts what is on its
// way too: then the same number is too low for a long line, and stops one whose packets are large.
void tcp_socket_t::set_send_buffer(uint32_t bytes) {
    options_.send_buffer = bytes;
    set_option(IPPROTO_TCP, TCP_NOTSENT_LOWAT, bytes, "TCP_NOTSENT_LOWAT");
    if (is_open() && outgoing_.is_requested)
        mark_ready<writable_msg_t>(outgoing_);
}

// False where the rest of a sequence makes no sense.
bool tcp_socket_t::set_option(int level, int option, uint32_t value, const char* name, uint32_t log_level) {
    if (!is_open())
        return false;
    if (setsockopt(socket_.fd(), level, option, &value, sizeof(value)) == 0)
        return true;
    log_write_level(log_, log_level, "%s can't be %u (%S)", name, value, errno_to_result(errno).to_string());
    return false;
}

} // namespace vorlix
