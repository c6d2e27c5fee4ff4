// A TLS stream beside two plain blocking OpenSSL sockets, with the same cipher and write size, and the
// system's buffers. Each end has a thread of its own, and a run ends when the receiver has confirmed all
// bytes.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdlib>
#include <future>
#include <thread>
#include <vector>

#include "actor/scheduler.h"
#include "base/threads/waitable.h"
#include "net/tcp_socket.h"
#include "net/tls_stream.h"

namespace {

using namespace vorlix;

// Bytes per iteration: 33,554,432, sent one way. Both write sizes divide it, giving 8192 writes of
// 4096 or 512 of 65536, so the sender's total meets the receiver's count exactly.
constexpr size_t volume = 32 << 20;
constexpr ipv4_t loopback(127, 0, 0, 1);

void must(bool is_done) {
    if (!is_done)
        std::abort();
}
void must(result_t result) {
    must(result.is_success());
}

// Built on the first call and kept until the program ends, so the reference stays valid in both
// threads. Both ends show this one certificate, hence accept_self_signed.
const tls_credentials_t& credentials() {
    static const auto made = [] {
        log_set_switch(false);
        const auto all = make_ref<tls_credentials_t>();
        all->private_key = make_ref<private_key_t>();
        all->certificate = make_ref<certificate_t>();
        all->accept_self_signed = true;
        must(all->private_key->generate_rsa(2048));
        must(all->certificate->issue_self_signed(*all->private_key, "Kelvane Client"));
        return all;
    }();
    return *made;
}

void run_in_fiber(callable_t<void()> work) {
    fiber::scheduler_t scheduler;
    fiber::fiber_create(scheduler, std::move(work));
    scheduler.run();
}

ref_ptr<tls_stream_t> open_stream(const ref_ptr<tcp_socket_t>& socket, bool is_client) {
    auto stream = make_ref<tls_stream_t>(credentials());
    stream->set_base(socket);
    must(stream->start(is_client, {}));
    return stream;
}

void receive_by_stream(std::promise<uint16_t>& port) {
    const auto listener = make_ref<tcp_socket_t>();
    // Port 0 lets the kernel pick a free one, so the number has to be read back. The promise is
    // kept after listen, so the sender cannot connect too early.
    must(listener->listen(loopback, 0));
    ip_address_t address;
    uint16_t number = 0;
    must(listener->local_address(address, number));
    port.set_value(number);
    must(stream_wait_for<accept_msg_t>(*listener, {}));
    const auto socket = make_ref<tcp_socket_t>();
    must(socket->accept(*listener));
    const auto stream = open_stream(socket, false);

    std::vector<uint8_t> buffer(65536);
    // Counts down within a round, from 33,554,432 to 0 in at least 512 reads. It also caps the
    // request, so the last read asks for no more than the round still owes.
    for (size_t missing = volume;;) {
        const size_t size = std::min(buffer.size(), missing);
        uint32_t count = 0;
        if (!stream->read({buffer.data(), size}, count).is_success())
            return;
        missing -= count;
        if (!missing) {
            // One byte confirms the round. Its value is whatever the buffer holds, as the sender
            // just waits for it to arrive.
            must(stream_write_all(*stream, {buffer.data(), 1}));
            missing = volume;
        } else if (count < size) {
            // A short read means that nothing more is at hand, so the fiber asks to be told and
            // waits. After a full read it tries again at once, since more may be there.
            stream->request_readable();
            must(stream_wait_for<readable_msg_t>(*stream, {}));
        }
    }
}

// The calling thread sends from its own fiber while the receiver thread runs another. When the
// loop is over, the sender's stream goes out of scope, the receiver's read fails, and join can
// return.
template <size_t write_size>
void ours(benchmark::State& state) {
    credentials();
    std::promise<uint16_t> port;
    std::thread receiver([&] { run_in_fiber([&] { receive_by_stream(port); }); });
    run_in_fiber([&] {
        const auto socket = make_ref<tcp_socket_t>();
        must(socket->connect(loopback, port.get_future().get(), {}));
        const auto stream = open_stream(socket, true);
        std::vector<uint8_t> bytes(write_size);
        for (auto _ : state) {
            for (size_t sent = 0; sent < volume; sent += write_size)
                must(stream_write_all(*stream, bytes));
            must(stream_read_exact(*stream, {bytes.data(), 1}));
        }
    });
    receiver.join();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * volume));
}

struct plain_end_t {
    // The handshake blocks until the other end takes part, so the two ends must be constructed in
    // different threads.
    plain_end_t(int descriptor, bool is_client) : socket(descriptor), session(credentials().make_context()) {
        const int no_delay = 1;
        // Without it, a small packet such as the confirming byte could be held back until earlier
        // data is acknowledged.
        must(setsockopt(socket.fd(), IPPROTO_TCP, TCP_NODELAY, &no_delay, sizeof(no_delay)) == 0);
        SSL_set_fd(session.get(), socket.fd());
        must((is_client ? SSL_connect(session.get()) : SSL_accept(session.get())) == 1);
    }

    // Declared before session, so the session is freed first, while its descriptor is still open.
    const fd_handle_t socket;
    const ssl_handle_t session;
};

void receive_plainly(int descriptor) {
    const plain_end_t end(descriptor, false);
    std::vector<uint8_t> buffer(65536);
    for (size_t missing = volume;;) {
        size_t count = 0;
        if (!SSL_read_ex(end.session.get(), buffer.data(), std::min(buffer.size(), missing), &count))
            return;
        missing -= count;
        if (!missing) {
            must(SSL_write_ex(end.session.get(), buffer.data(), 1, &count));
            missing = volume;
        }
    }
}

template <size_t write_size>
void plain(benchmark::State& state) {
    credentials();
    const fd_handle_t listener(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(loopback.value());
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof(address);
    // The port is still 0 here. getsockname writes the chosen one into the same address, which
    // connect then uses.
    must(bind(listener.fd(), any, size) == 0 && listen(listener.fd(), 1) == 0);
    must(getsockname(listener.fd(), any, &size) == 0);
    std::thread receiver([&] { receive_plainly(accept(listener.fd(), nullptr, nullptr)); });
    {
        // This block ends before join: closing the client's end is what lets the receiver's
        // blocking read return.
        const int descriptor = socket(AF_INET, SOCK_STREAM, 0);
        must(connect(descriptor, any, size) == 0);
        const plain_end_t end(descriptor, true);
        std::vector<uint8_t> bytes(write_size);
        for (auto _ : state) {
            size_t count = 0;
            for (size_t sent = 0; sent < volume; sent += write_size)
                must(SSL_write_ex(end.session.get(), bytes.data(), write_size, &count));
            must(SSL_read_ex(end.session.get(), bytes.data(), 1, &count));
        }
    }
    receiver.join();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * volume));
}

// Real time, because the receiver works in another thread, whose processor time the library does
// not count by default.
BENCHMARK(ours<4096>)->Name("TLS in writes of 4 KB/ours")->UseRealTime();
BENCHMARK(plain<4096>)->Name("TLS in writes of 4 KB/plain")->UseRealTime();
BENCHMARK(ours<65536>)->Name("TLS in writes of 64 KB/ours")->UseRealTime();
BENCHMARK(plain<65536>)->Name("TLS in writes of 64 KB/plain")->UseRealTime();

} // namespace
