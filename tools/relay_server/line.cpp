/*
 * Carries tagged frames over TLS for one socket, as far as the socket allows at the moment. Input
 * goes from the socket through OpenSSL into input_, where frame() and drop_frame() take it apart.
 * Output waits as plain bytes in output_ until flush() has it encrypted into sealed_ and sends
 * that. on_events() raises the flags for reading and writing, and they stay up until a call finds
 * that the socket has no more to give or take. shake_hands() is repeated until it returns true,
 * before frames are exchanged.
 */
#include "line.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <sys/epoll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "base/bytes/writer.h"
#include "base/crypto/certificate.h"
#include "base/errors/exception.h"

namespace relay_server {

namespace {

constexpr uint32_t record_size = 16384;          // the most that TLS puts into one
constexpr uint32_t batch_size = 4 * record_size; // to encrypt before it is sent
constexpr uint32_t length_size = 2;

// The high byte comes first: 01 02 is 258. The caller makes sure that there are two bytes.
uint32_t length_at(std::span<const uint8_t> bytes) {
    return uint32_t{bytes[0]} << 8 | bytes[1];
}

void set_up(int socket) {
    const auto set = [&](int level, int option, int value) {
        setsockopt(socket, level, option, &value, sizeof(value));
    };
    set(IPPROTO_TCP, TCP_NODELAY, 1);
    set(IPPROTO_TCP, TCP_NOTSENT_LOWAT, 128 << 10); // the rest waits here, and is counted
    // A computer that is gone, or never reads, frees its place after half a minute.
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, 10);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 5);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, 30000);
}

} // namespace

// The method is made once and shared by all lines. The sink only borrows the fifo, which therefore
// has to stay in its place as long as TLS may write.
BIO* line_t::make_sink(base::byte_fifo_t& fifo) {
    static BIO_METHOD* const method = [] {
        BIO_METHOD* const made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "sealed");
        // It takes all bytes at once, so OpenSSL never has to wait for writing, and is_done()
        // needs to know only the wait for reading.
        BIO_meth_set_write_ex(made, [](BIO* bio, const char* data, size_t size, size_t* count) {
            static_cast<base::byte_fifo_t*>(BIO_get_data(bio))
                ->append({reinterpret_cast<const uint8_t*>(data), size});
            *count = size;
            return 1;
        });
        // OpenSSL flushes during the handshake and takes 0 for a failure, so this command has to
        // return 1.
        BIO_meth_set_ctrl(made,
                          [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
        return made;
    }();
    BIO* const sink = BIO_new(method);
    BIO_set_data(sink, &fifo);
    // Without this mark OpenSSL refuses to write to the sink.
    BIO_set_init(sink, 1);
    return sink;
}

line_t::line_t(base::fd_handle_t socket, SSL_CTX* context)
    : socket_(std::move(socket)), tls_(SSL_new(context)) {
    set_up(fd());
    sockaddr_in peer{};
    socklen_t size = sizeof(peer);
    if (getpeername(fd(), reinterpret_cast<sockaddr*>(&peer), &size) == 0) {
        address_ = base::ipv4_t(ntohl(peer.sin_addr.s_addr));
        port_ = ntohs(peer.sin_port);
    }
    if (!tls_)
        throw base::out_of_memory_exception_t();
    // BIO_NOCLOSE leaves the descriptor to socket_, or it would be closed twice.
    SSL_set_bio(tls_.get(), BIO_new_socket(fd(), BIO_NOCLOSE), make_sink(sealed_)); // which are its own now
    SSL_set_accept_state(tls_.get());
}

void line_t::on_events(uint32_t events) {
    constexpr uint32_t broken = EPOLLERR | EPOLLHUP; // which the next read tells, behind the last bytes
    can_read_ |= (events & (EPOLLIN | EPOLLRDHUP | broken)) != 0;
    can_write_ |= (events & (EPOLLOUT | broken)) != 0;
    has_been_left_ |= (events & (EPOLLRDHUP | broken)) != 0;
}

bool line_t::is_done(int returned) {
    if (returned == 1)
        return true;
    // SSL_get_error() also looks at the thread's error queue. That is why each operation clears it
    // first: an old error, even of another line, would end this one.
    if (SSL_get_error(tls_.get(), returned) == SSL_ERROR_WANT_READ)
        can_read_ = false;
    else
        is_over_ = true;
    return false;
}

bool line_t::shake_hands() {
    if (is_over_)
        return false;
    ERR_clear_error();
    const bool is_complete = is_done(SSL_do_handshake(tls_.get()));
    // Also when the handshake isn't complete: the answer that the other side waits for is still in
    // sealed_.
    flush();
    return is_complete;
}

base::blob_t line_t::fingerprint() const {
    return base::certificate_t(base::openssl_ptr<X509>(SSL_get1_peer_certificate(tls_.get()))).fingerprint();
}

bool line_t::receive() {
    if (is_over_ || !can_read_)
        return false;
    ERR_clear_error();
    size_t count = 0;
    // One call yields one piece at most, and OpenSSL may hold more that epoll doesn't report. So
    // the caller has to go on until this returns false.
    if (!is_done(SSL_read_ex(tls_.get(), input_.reserve(record_size), record_size, &count)))
        return false;
    input_.commit(static_cast<uint32_t>(count));
    return true;
}

std::optional<std::span<const uint8_t>> line_t::frame() const {
    const auto bytes = input_.unread();
    // The first check keeps the subtraction from wrapping. With 00 05 in front, 7 bytes are
    // enough: 7 - 2 is not less than 5. A frame may be shorter than a tag, even empty.
    if (bytes.size() < length_size || bytes.size() - length_size < length_at(bytes))
        return std::nullopt;
    return bytes.subspan(length_size, length_at(bytes));
}

void line_t::drop_frame() {
    // Only after frame() has returned one, whose span ends with this: length 5 removes 7 bytes.
    input_.consume(length_size + length_at(input_.unread()));
}

void line_t::send(uint16_t tag, std::span<const uint8_t> bytes) {
    base::byte_writer_be_t writer(output_);
    // The length includes the tag: 3 bytes make it 5. With the longest content, 65533, it is
    // 65535, the most that fits.
    writer.write_u16(static_cast<uint16_t>(sizeof(tag) + bytes.size()));
    writer.write_u16(tag);
    writer.write_bytes(bytes);
}

void line_t::flush() {
    while (can_write_ && unsent() > 0) {
        // Encrypts only about one batch ahead, so a slow reader leaves the rest in output_ and
        // sealed_ stays small.
        while (!output_.is_empty() && sealed_.size() < batch_size) {
            ERR_clear_error();
            const auto bytes = output_.unread().first(std::min(output_.size(), record_size));
            size_t count = 0;
            if (SSL_write_ex(tls_.get(), bytes.data(), bytes.size(), &count) != 1)
                return lose_output();
            output_.consume(static_cast<uint32_t>(count));
        }
        const ssize_t count = ::send(fd(), sealed_.unread().data(), sealed_.size(), MSG_NOSIGNAL);
        if (count < 0 && errno != EAGAIN && errno != EINTR)
            return lose_output();
        // EAGAIN stops the writing until epoll reports room again; after EINTR the same bytes are
        // tried at once.
        if (count < 0)
            can_write_ = errno == EINTR;
        else
            sealed_.consume(static_cast<uint32_t>(count));
    }
}

// The other side takes nothing more. What it has sent before may still come.
void line_t::lose_output() {
    output_.consume(output_.size());
    sealed_.consume(sealed_.size());
}

void line_t::finish() {
    ERR_clear_error();
    // This puts the closing alert into sealed_, so it has to come before flush(), and both before
    // the socket is shut for writing. Reading remains possible.
    SSL_shutdown(tls_.get());
    flush();
    shutdown(fd(), SHUT_WR);
}

} // namespace relay_server
