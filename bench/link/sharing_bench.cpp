/* A thin line that is always full: how long a key takes beside a screen and a file, and beside the same in
one queue; and how two downloads share it, of which the weaker one should have half. Both computers run in
this process, and the line between them is a thread. */

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <deque>
#include <thread>
#include <vector>

#include "actor/test_run.h"
#include "actor/timer.h"
#include "link/test_node.h"
#include "net/channel_stream.h"

namespace {

using namespace vorlix;
using std::chrono::steady_clock;

// Everything at both ends happens in one fiber: `traffic_t` writes keys, screen frames and
// downloads into one channel stream, `thin_line_t` carries the bytes on its own thread at a
// limited rate and with a delay, and `run` takes the messages of both ends from one queue. A
// record starts with a byte for its kind, so arrivals can be told apart even when all kinds share
// one channel. A key carries its sending time, comparable on arrival because both ends use the
// same clock. The first second is not counted.
constexpr uint8_t key_channel = 1, screen_channel = 3, tunnel_channel = 6, file_channel = 8;
constexpr uint32_t key_ms = 20, keys_per_frame = 2;
// A frame for every second key is 8000 bytes per 40 ms, or 200 kB/s: most of the line's 250 kB/s,
// before the file gets anything.
constexpr uint32_t frame_size = 8000, file_part = 16 << 10;
constexpr uint32_t warm_up_ms = 1000, measured_ms = 4000;

// 2 Mbit/s and 50 ms each way, to a port of this computer.
class thin_line_t {
public:
    explicit thin_line_t(uint16_t to) {
        // What the line's router keeps. On loopback, one packet could be as large as that.
        const int router = 16 << 10, packet = packet_size;
        // Set before listening, because an accepted connection takes these options over from the
        // listener.
        setsockopt(listener_, SOL_SOCKET, SO_RCVBUF, &router, sizeof(router));
        setsockopt(listener_, IPPROTO_TCP, TCP_MAXSEG, &packet, sizeof(packet));
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof(address);
        bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
        listen(listener_, 1);
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        // The address now names the target. The thread gets its own copy, as this one ends with
        // the constructor.
        address.sin_port = htons(to);
        thread_ = std::thread([this, address] { run(address); });
    }
    ~thin_line_t() {
        // The flag ends the forwarding loop, and the shutdown wakes an accept that nobody has
        // connected to. The listener is closed after the join, when the thread can no longer use
        // it.
        is_over_ = true;
        shutdown(listener_, SHUT_RDWR);
        thread_.join();
        close(listener_);
    }
    uint16_t port() const { return port_; }

private:
    static constexpr double bytes_per_second = 250'000;
    static constexpr std::chrono::milliseconds delay{50};
    static constexpr uint32_t packet_size = 1400;

    // One direction of the line. `free` is when the line has finished the packets taken so far,
    // and `packets` holds those still travelling, with their arrival times.
    struct way_t {
        int from, to;
        steady_clock::time_point free = {}; // to take the next packet
        std::deque<std::pair<steady_clock::time_point, std::vector<uint8_t>>> packets = {};

        void go_on() {
            const auto now = steady_clock::now();
            std::vector<uint8_t> packet(packet_size);
            // While the line is busy, nothing is read. The bytes stay in the small socket buffer,
            // fill it and slow the sender down, as a full line does.
            while (free <= now) {
                const ssize_t size = recv(from, packet.data(), packet.size(), MSG_DONTWAIT);
                if (size <= 0)
                    break;
                // 1400 bytes take 5.6 ms. If the line was free from 100 ms on and this runs at
                // 103, the packet is over at 105.6 and no capacity is lost. At 110, at most 5 ms
                // are made up for: 105 + 5.6 = 110.6, so an idle line doesn't save up for a burst.
                free = std::max(free, now - std::chrono::milliseconds(5)) + // this thread may be late
                       std::chrono::nanoseconds(static_cast<int64_t>(1e9 * size / bytes_per_second));
                packets.emplace_back(std::max(free, now) + delay,
                                     std::vector(packet.begin(), packet.begin() + size));
            }
            // Arrival times never decrease along the queue, so looking at the front is enough.
            for (; !packets.empty() && packets.front().first <= now; packets.pop_front())
                send(to, packets.front().second.data(), packets.front().second.size(), MSG_NOSIGNAL);
        }
    };

    void run(const sockaddr_in& address) {
        const int near = accept(listener_, nullptr, nullptr);
        const int far = socket(AF_INET, SOCK_STREAM, 0);
        const int on = 1;
        for (const int end : {near, far})
            setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
        connect(far, reinterpret_cast<const sockaddr*>(&address), sizeof(address));
        for (way_t there{near, far}, back{far, near}; !is_over_;) {
            there.go_on();
            back.go_on();
            std::this_thread::sleep_for(std::chrono::microseconds(500));
        }
        close(near);
        close(far);
    }

    const int listener_ = socket(AF_INET, SOCK_STREAM, 0);
    uint16_t port_ = 0;
    std::atomic<bool> is_over_ = false;
    std::thread thread_;
};

class traffic_t {
public:
    traffic_t(ref_ptr<connection_t> connection, std::vector<uint8_t> greedy, bool is_one_queue)
        : stream_(make_ref<channel_stream_t>(std::move(connection))), greedy_(std::move(greedy)),
          is_one_queue_(is_one_queue) {
        // The window is applied before the first filling, which depends on the room it gives.
        stream_->apply_window();
        timer_.start(key_ms);
        fill();
    }

    void handle(const fiber::msg_t& message) {
        if (msg_cast<fiber::timer_t::expired_msg_t>(message, timer_)) {
            timer_.start(key_ms);
            // Raw clock ticks; the receiver turns them back into a duration of the same clock.
            const int64_t now = steady_clock::now().time_since_epoch().count();
            write({reinterpret_cast<const uint8_t*>(&now), sizeof(now)}, key_channel);
            // There is a screen only beside a single download. A frame that finds no room is
            // dropped, not kept for later, while a key is written without asking.
            if (greedy_.size() == 1 && keys_++ % keys_per_frame == 0 && has_room(screen_channel))
                write(std::vector<uint8_t>(frame_size), screen_channel);
        } else if (msg_cast<block_limit_msg_t>(message, *stream_)) {
            fill();
        }
    }

private:
    // With one queue every kind goes through the screen's channel, but the marker byte still names
    // the real one.
    uint8_t channel(uint8_t number) const { return is_one_queue_ ? screen_channel : number; }
    bool has_room(uint8_t number) const { return stream_->room()[channel(number)]; }
    void write(std::span<const uint8_t> record, uint8_t number) {
        std::vector<uint8_t> marked(1, number);
        marked.insert(marked.end(), record.begin(), record.end());
        stream_->write_block(marked, channel(number));
    }
    void fill() {
        for (const uint8_t number : greedy_) {
            // Keeps each download's channel full, and is called again when the stream reports a
            // new limit.
            while (has_room(number))
                write(std::vector<uint8_t>(file_part), number);
        }
    }

    const ref_ptr<channel_stream_t> stream_;
    const std::vector<uint8_t> greedy_;
    const bool is_one_queue_;
    fiber::timer_t timer_;
    uint32_t keys_ = 0;
};

struct arrivals_t {
    std::vector<double> key_times; // in seconds
    // Indexed by the marker byte, not by the channel used, and with that byte counted.
    std::array<double, channel_count> bytes = {};
};

arrivals_t run(const std::vector<uint8_t>& greedy, bool is_one_queue) {
    arrivals_t arrivals;
    fiber::run_in_fiber([&] {
        // Destroyed in reverse: the traffic and the session end before the line, and the line
        // before the nodes.
        test_node_t near, far;
        far.node.take_calls();
        const thin_line_t line(far.node.listen_port());
        const session_t session(near.node, far.node, {loopback, line.port()});
        const auto receiver = make_ref<channel_stream_t>(session.called);
        traffic_t traffic(session.caller, greedy, is_one_queue);
        const deadline_t warm(warm_up_ms), end(warm_up_ms + measured_ms);
        // The time is looked at after a message, and the key timer brings one at least about every
        // 20 ms, so the loop can't hang on a silent line.
        while (end.left() > 0) {
            const auto message = fiber::fiber_receive();
            // Comes before the checks below, so that sending also goes on during the warm-up.
            traffic.handle(*message);
            const auto* const record = msg_cast<blob_msg_t>(*message, *receiver);
            if (!record || warm.left() > 0)
                continue;
            const uint8_t number = record->bytes.data()[0];
            arrivals.bytes[number] += record->bytes.size();
            if (number != key_channel)
                continue;
            int64_t then = 0;
            // The time starts at offset 1, where an `int64_t` may not be aligned, hence the copy.
            std::memcpy(&then, record->bytes.data() + 1, sizeof(then));
            const auto age = steady_clock::now().time_since_epoch() - steady_clock::duration(then);
            arrivals.key_times.push_back(std::chrono::duration<double>(age).count());
        }
    });
    std::ranges::sort(arrivals.key_times);
    return arrivals;
}

void keys(benchmark::State& state, bool is_one_queue) {
    for (auto _ : state) {
        const arrivals_t arrivals = run({file_channel}, is_one_queue);
        const auto time = [&](size_t percent) {
            // Of 200 sorted times, 50 picks index 100 and 95 picks index 190. `at` throws if no
            // key arrived.
            return arrivals.key_times.at(arrivals.key_times.size() * percent / 100);
        };
        state.SetIterationTime(time(50));
        state.counters["95%_ms"] = 1000 * time(95);
        // Bytes per millisecond are kB/s: 800000 bytes in 4000 ms give 200.
        state.counters["screen_kB/s"] = arrivals.bytes[screen_channel] / measured_ms;
        state.counters["file_kB/s"] = arrivals.bytes[file_channel] / measured_ms;
    }
}

void downloads(benchmark::State& state) {
    for (auto _ : state) {
        const arrivals_t arrivals = run({tunnel_channel, file_channel}, false);
        const double one = arrivals.bytes[tunnel_channel], other = arrivals.bytes[file_channel];
        // An even split gives 50; 300 against 700 kB gives 30.
        state.counters["weaker_%"] = 100 * std::min(one, other) / (one + other);
        state.counters["kB/s"] = (one + other) / measured_ms;
    }
}

// With manual time the result is the median age of a key, not the five seconds that a run lasts.
// The names end in "/ours" and "/plain" for the reporter.
#define KEYS(name, is_one_queue)                                                                             \
    BENCHMARK_CAPTURE(keys, name, is_one_queue)                                                              \
        ->Name("a key beside a screen and a file/" #name)                                                    \
        ->UseManualTime()                                                                                    \
        ->Iterations(1)                                                                                      \
        ->Unit(benchmark::kMillisecond)

KEYS(ours, false);
KEYS(plain, true);
BENCHMARK(downloads)->Name("two downloads")->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
