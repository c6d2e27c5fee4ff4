// Packets and channels over a loopback connection, beside a plain copy through one with the same write size.
// Both ends have a thread each.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <thread>
#include <vector>

#include "actor/scheduler.h"
#include "base/errors/log.h"
#include "base/system/memory.h"
#include "net/channel_stream.h"
#include "net/packet_stream.h"
#include "net/tcp_socket.h"
#include "net/test_frames.h"

namespace {

using namespace vorlix;

// Three copies of 64 MiB per iteration over loopback: a plain socket loop, packets through
// `packet_stream_t`, and records through one channel of a `channel_stream_t`. `run_ends` connects
// the ends for the latter two and runs each as a fiber, the sender on the benchmark's thread and
// the receiver on another. A receiver adds up bytes and answers with one byte at the full amount.
// The sender awaits that answer, so a total never reaches into the next iteration. When the sender
// is done its socket closes, and this ends the receiver.
constexpr size_t transfer = 64 << 20;
constexpr uint32_t in_flight = 128 << 10;

// Packets and records are views of its first bytes, so 65536 is the largest size that can be
// measured.
const std::vector<uint8_t> content(65536, 'x');

// Aborts, because after a failed step the other end could wait forever.
void must(result_t result) {
    if (!result.is_success())
        std::abort();
}

void plain_copy(benchmark::State& state) {
    const auto size = static_cast<size_t>(state.range(0));
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    // Bound to port 0, so the system picks a free one, and `getsockname` reads it back into
    // `address` for the connect.
    bind(listener, reinterpret_cast<sockaddr*>(&address), length);
    listen(listener, 1);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);

    std::thread receiver([&] {
        const int connection = accept(listener, nullptr, nullptr);
        std::vector<uint8_t> buffer(65536);
        size_t received = 0;
        for (ssize_t n; (n = recv(connection, buffer.data(), buffer.size(), 0)) > 0;) {
            received += static_cast<size_t>(n);
            // Exact equality works because the sizes divide 64 MiB evenly, 4096 for example 16384
            // times, and nothing more is sent before the answer.
            if (received == transfer) {
                received = 0;
                send(connection, buffer.data(), 1, 0);
            }
        }
        close(connection);
    });
    const int connection = socket(AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    // Without this a small write could be held back until earlier data is acknowledged.
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    connect(connection, reinterpret_cast<sockaddr*>(&address), length);
    for (auto _ : state) {
        for (size_t sent = 0; sent < transfer; sent += size)
            send(connection, content.data(), size, 0);
        char answer = 0;
        recv(connection, &answer, 1, 0);
    }
    // The receiver's recv then returns 0 and its thread ends, so the close must come before the
    // join.
    close(connection);
    receiver.join();
    close(listener);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * transfer));
}

// Runs the two ends of a connection, each as a fiber of a scheduler and thread of its own.
void run_ends(const callable_t<void(ref_ptr<tcp_socket_t>)>& sender,
              const callable_t<void(ref_ptr<tcp_socket_t>)>& receiver) {
    log_set_switch(false);
    base::keep_freed_memory();
    std::atomic<uint16_t> port = 0;
    std::thread other([&] {
        fiber::scheduler_t scheduler;
        fiber::fiber_create(scheduler, [&] {
            const auto listener = make_ref<tcp_socket_t>();
            must(listener->listen(ipv4_t(127, 0, 0, 1), 0));
            ip_address_t address;
            uint16_t own_port = 0;
            listener->local_address(address, own_port);
            // Set once the socket listens, so a connect to this port can't come too early.
            port = own_port;
            port.notify_one();
            must(stream_wait_for<accept_msg_t>(*listener, {}));
            const auto socket = make_ref<tcp_socket_t>();
            must(socket->accept(*listener));
            receiver(socket);
        });
        scheduler.run();
    });
    // Returns at once if the port is already there; otherwise it sleeps until the notification. No
    // wake-up can be missed, as the value itself is checked.
    port.wait(0);
    fiber::scheduler_t scheduler;
    fiber::fiber_create(scheduler, [&] {
        const auto socket = make_ref<tcp_socket_t>();
        // The socket belongs to this fiber and is released at its end, which the other side sees
        // as the close.
        must(socket->connect(ipv4_t(127, 0, 0, 1), port, {}));
        // Called on the benchmark's own thread, so the callback can run the timed loop over
        // `state`.
        sender(socket);
    });
    scheduler.run();
    other.join();
}

void packet_copy(benchmark::State& state) {
    const auto packet = std::span(content).first(static_cast<size_t>(state.range(0)));
    run_ends(
        [&](ref_ptr<tcp_socket_t> socket) {
            const auto stream = make_ref<packet_stream_t>(std::move(socket));
            blob_t answer;
            for (auto _ : state) {
                // Bytes sent since the last wait. With 4096-byte packets the sender pauses after
                // every 32, with 32768-byte ones after every 4, so the unsent data stays bounded
                // instead of growing to 64 MiB.
                size_t unasked = 0;
                for (size_t sent = 0; sent < transfer; sent += packet.size()) {
                    must(stream->send(packet));
                    if ((unasked += packet.size()) >= in_flight) {
                        unasked = 0;
                        // The message is asked for anew before each wait, as it comes on request.
                        stream->request_writable();
                        fiber::fiber_wait_for<writable_msg_t>(*stream);
                    }
                }
                must(stream->receive(answer));
            }
        },
        [&](ref_ptr<tcp_socket_t> socket) {
            const auto stream = make_ref<packet_stream_t>(std::move(socket));
            // Packets then arrive as messages, while the sending side takes its one answer with a
            // direct `receive`.
            stream->set_reading(true);
            size_t received = 0;
            while (const auto message = fiber::fiber_receive()) {
                const auto* const got = msg_cast<packet_msg_t>(*message, *stream);
                // Any other message, such as the one for a closed connection, ends the receiver.
                if (!got)
                    break;
                if ((received += got->bytes.size()) == transfer) {
                    received = 0;
                    must(stream->send(got->bytes.slice(0, 1)));
                }
            }
        });
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * transfer));
}

void channel_copy(benchmark::State& state) {
    const auto record = std::span(content).first(static_cast<size_t>(state.range(0)));
    run_ends(
        [&](ref_ptr<tcp_socket_t> socket) {
            const auto frames = make_ref<stream_frames_t>(std::move(socket));
            const auto stream = make_ref<channel_stream_t>(frames);
            stream->set_window_level(31);
            stream->apply_window();
            // The sender has to receive as well, since the answer comes back on the same
            // connection.
            frames->set_receiving(true);
            for (auto _ : state) {
                for (size_t sent = 0; sent < transfer; sent += record.size()) {
                    // Channel 3 may be written to while the limit is above 3. The limit is read
                    // again after each message, because a change need not have opened this
                    // channel.
                    while (stream->block_limit() <= 3)
                        fiber::fiber_wait_for<block_limit_msg_t>(*stream);
                    stream->write_block(record, 3);
                }
                // The first record to come back is the answer, sent on the same channel.
                fiber::fiber_wait_for<blob_msg_t>(*stream);
            }
        },
        [&](ref_ptr<tcp_socket_t> socket) {
            const auto frames = make_ref<stream_frames_t>(std::move(socket));
            const auto stream = make_ref<channel_stream_t>(frames);
            frames->set_receiving(true);
            size_t received = 0;
            while (const auto message = fiber::fiber_receive()) {
                if (const auto* const got = msg_cast<blob_msg_t>(*message, *stream)) {
                    if ((received += got->bytes.size()) == transfer) {
                        received = 0;
                        stream->write_block(got->bytes.slice(0, 1), 3);
                    }
                } else if (msg_cast<framed_stream_t::close_msg_t>(*message)) {
                    break;
                }
            }
        });
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * transfer));
}

// `ours` is a parameter here, so packets and channels are both set beside a plain copy of the same
// write size. Real time includes the receiving thread's part and the waiting.
#define COMPARE(what, ours, size)                                                                            \
    BENCHMARK(plain_copy)->Name(what "/plain")->Arg(size)->UseRealTime()->Unit(benchmark::kMillisecond);     \
    BENCHMARK(ours)->Name(what "/ours")->Arg(size)->UseRealTime()->Unit(benchmark::kMillisecond)

COMPARE("packets of 4 KiB", packet_copy, 4096);
COMPARE("packets of 16 KiB", packet_copy, 16384);
COMPARE("packets of 32 KiB", packet_copy, 32768);
COMPARE("records of 4 KiB on a channel", channel_copy, 4096);
COMPARE("records of 16 KiB on a channel", channel_copy, 16384);
COMPARE("records of 64 KiB on a channel", channel_copy, 65536);

} // namespace
