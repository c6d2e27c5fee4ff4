/* A direct connection between two computers, beside a bare TLS socket on the same path: what one end sends as
fast as it can, until the other one has it. Both ends run in this process, each on a thread of its own. */

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

#include "actor/scheduler.h"
#include "actor/wait.h"
#include "base/files/test_support.h"
#include "base/system/memory.h"
#include "base/threads/msg_loop.h"
#include "config/resources.h"
#include "link/connection.h"
#include "link/node.h"
#include "net/tls_credentials.h"

namespace {

using namespace vorlix;

// Two benchmarks send 256 MiB per iteration over loopback, one between two nodes with a
// `connection_t` at each end, the other through bare TLS sockets. The receiver counts bytes and
// answers with one tiny message when the volume is complete; the sender waits for that before the
// next iteration, so the count can restart at zero. The listening side is ready before the caller
// learns its port or connects. Setting up, handshakes included, happens before the timed loop. The
// sender leaves first, and its closing ends the receiver's loop.
constexpr size_t volume = 256 << 20;
// The volume is a whole multiple of this: 4096 packets make 256 MiB.
constexpr size_t packet_size = 64 << 10;

void must(bool is_done, const char* what) {
    if (!is_done) {
        std::perror(what);
        std::exit(1);
    }
}

// Holds what a node needs to live: a folder for its settings, a loop for saving them and the store
// itself. `run` then builds the node inside a fiber, so the node is gone before these members are.
struct computer_t {
    computer_t() {
        log_set_switch(false);
        keep_freed_memory();
        disk.start("conf");
        store.add_text_layer(layer_id_t::defaults,
                             string_t(embedded_resource("defaults.txt")) + embedded_resource("network.txt"));
        store.add_file_layer(layer_id_t::service, folder / "service.conf", 0600);
        store.save_on(disk);
    }

    // Runs the work beside a node, on this thread.
    void run(const std::function<void(vorlix_node&)>& work) {
        fiber::scheduler_t scheduler;
        fiber::fiber_create(scheduler, [&] {
            vorlix_node node(store, identity_setup(store, disk));
            node.start();
            // The port is not known right after `start`. Sleeping in the fiber lets the scheduler
            // go on with other work meanwhile.
            while (node.listen_port() == 0)
                fiber::fiber_sleep(1);
            work(node);
        });
        scheduler.run();
    }

    // The order of the members counts: they are destroyed from last to first, so the store goes
    // before the loop it saves on, and the folder goes last.
    const scratch_dir_t folder;
    msg_loop_t disk;
    config_store_t store;
};

void ours(benchmark::State& state) {
    std::atomic<uint16_t> port = 0;
    std::thread receiver([&] {
        computer_t().run([&](vorlix_node& node) {
            node.take_calls();
            // Published after `take_calls`, since the other thread calls as soon as it sees a port
            // other than 0.
            port = node.listen_port();
            const auto got = fiber::fiber_wait_for<vorlix_node::call_msg_t>(node);
            const auto connection = make_ref<connection_t>(node);
            connection->set_receiving(true);
            connection->accept(got.as<vorlix_node::call_msg_t>()->call);
            size_t received = 0;
            // Runs until the connection reports its close. Messages that are neither that nor data
            // leave `data` null and are passed over.
            while (const auto message = fiber::fiber_receive()) {
                if (msg_cast<framed_stream_t::close_msg_t>(*message, *connection))
                    break;
                const auto* const data = msg_cast<framed_stream_t::data_msg_t>(*message, *connection);
                if (data && (received += data->packet.size()) >= volume) {
                    received = 0;
                    // The empty packet is the answer; at the other end it arrives as a data
                    // message like any other.
                    connection->write_packet({});
                }
            }
        });
    });
    while (port == 0)
        std::this_thread::yield();
    computer_t().run([&](vorlix_node& node) {
        const auto connection = make_ref<connection_t>(node);
        connection->set_receiving(true);
        connection->connect(endpoint_t(ipv4_t(127, 0, 0, 1), port));
        must(fiber::fiber_wait_for<connect_msg_t>(*connection).message != nullptr, "connect");
        const std::vector<uint8_t> packet(packet_size);
        for (auto _ : state) {
            size_t sent = 0;
            // Writes until some output stays queued, then asks to be told when it can go on, so
            // that 256 MiB never pile up in memory. `sent` lives outside the lambda, and each
            // notification resumes where the last call stopped. After the last packet nothing more
            // is requested, and a late notification finds nothing to send.
            const auto send = [&] {
                for (; sent < volume && connection->pending_output() == 0; sent += packet.size())
                    connection->write_packet(packet);
                if (sent < volume)
                    connection->request_send();
            };
            send();
            while (const auto message = fiber::fiber_receive()) {
                // The one fiber serves both directions: a notification continues the sending, and
                // the first data message is the answer.
                if (msg_cast<framed_stream_t::send_ntf_msg_t>(*message, *connection))
                    send();
                else if (msg_cast<framed_stream_t::data_msg_t>(*message, *connection))
                    break; // it has everything
            }
        }
    });
    receiver.join();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * volume));
}

// With the same ciphers and socket options, and writes of the same size.
void plain(benchmark::State& state) {
    // What counts here is its constructor, which switches the log off and keeps freed memory, so
    // both benchmarks run under the same settings.
    const computer_t computer;
    const auto credentials = make_ref<tls_credentials_t>();
    credentials->private_key = make_ref<private_key_t>();
    credentials->certificate = make_ref<certificate_t>();
    // Both ends share one context and so the same self-signed certificate, which no authority
    // vouches for.
    credentials->accept_self_signed = true;
    must(credentials->private_key->generate_rsa(2048), "key");
    must(credentials->certificate->issue_self_signed(*credentials->private_key, "plain"), "certificate");
    const ssl_ctx_handle_t context = credentials->make_context();

    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    // Port 0 lets the system choose, and `getsockname` then puts the chosen port into `address`
    // for the connect below. As the socket already listens, that connect succeeds even if the
    // other thread has not reached its accept.
    must(bind(listener, reinterpret_cast<sockaddr*>(&address), size) == 0 && listen(listener, 1) == 0,
         "listen");
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    const auto set_up = [](int descriptor) {
        const int on = 1;
        // The answer is a single byte, which should not be held back to be joined with later ones.
        setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    };

    std::thread receiver([&] {
        const int connection = accept(listener, nullptr, nullptr);
        set_up(connection);
        const ssl_handle_t session(context);
        SSL_set_fd(session.get(), connection);
        must(SSL_accept(session.get()) == 1, "TLS");
        std::vector<uint8_t> buffer(packet_size);
        size_t received = 0, count = 0;
        // Returns 0 once the sender has shut the session down, which ends the thread. A read may
        // give less than the buffer holds, hence the sum.
        while (SSL_read_ex(session.get(), buffer.data(), buffer.size(), &count)) {
            if ((received += count) >= volume) {
                received = 0;
                must(SSL_write_ex(session.get(), buffer.data(), 1, &count), "answer");
            }
        }
        close(connection);
    });
    const int connection = socket(AF_INET, SOCK_STREAM, 0);
    must(connect(connection, reinterpret_cast<sockaddr*>(&address), size) == 0, "connect");
    set_up(connection);
    const ssl_handle_t session(context);
    SSL_set_fd(session.get(), connection);
    must(SSL_connect(session.get()) == 1, "TLS");
    std::vector<uint8_t> packet(packet_size);
    for (auto _ : state) {
        size_t count = 0;
        // Advances by what was really written.
        for (size_t sent = 0; sent < volume; sent += count)
            must(SSL_write_ex(session.get(), packet.data(), packet.size(), &count), "write");
        must(SSL_read_ex(session.get(), packet.data(), 1, &count), "read");
    }
    // Tells the peer that the stream is over before the socket closes. `SSL_set_fd` leaves the
    // descriptor with the caller, so both ends close theirs by hand.
    SSL_shutdown(session.get());
    close(connection);
    receiver.join();
    close(listener);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * volume));
}

// Four fixed iterations move 1 GiB per run, whatever minimum time was asked for.
BENCHMARK(ours)
    ->Name("a direct connection/ours")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond)
    ->Iterations(4);
BENCHMARK(plain)
    ->Name("a direct connection/plain")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond)
    ->Iterations(4);

} // namespace
