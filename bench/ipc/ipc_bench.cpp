// Records from a pool to a fiber, beside a bare socket pair with the same bytes. Both have a thread at each
// end, and each round ends with a small answer, so that the time includes the waking.

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "actor/scheduler.h"
#include "base/errors/log.h"
#include "base/system/memory.h"
#include "base/threads/worker_pool.h"
#include "ipc/ipc_channel.h"
#include "ipc/ipc_port.h"
#include "ipc/records.h"

namespace {

using namespace app;

// Two benchmarks push the same rounds of records through a Unix socket pair: one with raw send and
// recv, the other through an `ipc_channel_t` on a worker pool and an `ipc_port_t` in a fiber. A
// round is `count` records one way and one small answer back. The answer paces both: no record of
// the next round is sent before it arrives, so the receiver can count up to an exact total and
// start again from zero. At the end the sending side closes first, which lets the receiving thread
// leave its loop and be joined.
constexpr uint32_t frame =
    4 + 1 + 1 + 1 + 1 + 4; // what a link and a local::session_forward_t put around the bytes

void plain(benchmark::State& state) {
    const auto size = static_cast<size_t>(state.range(0)) + frame,
               count = static_cast<size_t>(state.range(1));
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0)
        return state.SkipWithError("no socket pair");
    std::thread receiver([&] {
        // Small records are read many at a time from the start of the buffer. Once a record fills
        // the buffer, as 65536 + 12 = 65548 bytes do, each read continues at `received % size` and
        // stops at the record's end, so the record lies there in one piece.
        std::vector<char> buffer(std::max<size_t>(size, 65536)); // a large record is put together there
        size_t received = 0;
        for (;;) {
            const size_t begin = size < buffer.size() ? 0 : received % size;
            const ssize_t n = recv(ends[1], buffer.data() + begin, buffer.size() - begin, 0);
            if (n <= 0)
                break;
            received += static_cast<size_t>(n);
            // Equality is enough, because the sender waits for the answer and no read can run into
            // the next round.
            if (received == size * count) {
                received = 0;
                send(ends[1], buffer.data(), frame, 0);
            }
        }
    });
    std::vector<char> bytes(size, 'x');
    for (auto _ : state) {
        for (size_t i = 0; i < count; ++i)
            send(ends[0], bytes.data(), size, 0);
        // MSG_WAITALL takes the whole 12-byte answer, so no rest of it is left to end the next
        // round too early.
        recv(ends[0], bytes.data(), frame, MSG_WAITALL);
    }
    // Closing this end makes the other thread's recv return 0; joining before that would wait
    // forever.
    close(ends[0]);
    receiver.join();
    close(ends[1]);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size * count));
}

void ours(benchmark::State& state) {
    const auto count = static_cast<uint32_t>(state.range(1));
    log_set_switch(false);
    base::keep_freed_memory();
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return state.SkipWithError("no socket pair");
    link_end_t service = link_give_memory(fd_handle_t(ends[0]));
    std::thread receiver([&] {
        fiber::scheduler_t scheduler;
        fiber::fiber_create(scheduler, [&] {
            const auto port = make_ref<ipc_port_t>(std::move(service));
            port->records().add<local::session_forward_t>();
            port->start();
            const local::session_forward_t answer;
            uint32_t received = 0;
            // A message that is no such record ends the loop, and with it the fiber and
            // `scheduler.run()`.
            while (const auto message = fiber::fiber_receive()) {
                if (!vorlix::record_cast<local::session_forward_t>(*message, *port))
                    break;
                if (++received == count) {
                    received = 0;
                    port->send(answer);
                }
            }
        });
        scheduler.run();
    });

    local::session_forward_t record;
    record.record = blob_t(std::vector<uint8_t>(static_cast<size_t>(state.range(0)), 'x'));
    worker_pool_t pool;
    pool.start();
    ipc_channel_t channel(pool, link_take_memory(fd_handle_t(ends[1])));
    // Not atomic: this thread writes it only while no round is running, and the post to the pool
    // and the semaphore order the accesses.
    uint32_t rounds = 0;
    semaphore_t done;
    const auto send_round = [&](const ref_ptr<local::session_forward_t>&) { // on a worker, for each answer
        // A batch of 100 makes 101 calls: the first comes from the posted task and the others from
        // answers. The first 100 find 100 down to 1 and send a round; the last finds 0 and wakes
        // the benchmark's thread. The counter then wraps around, which does no harm since the next
        // batch sets it again.
        if (rounds-- == 0)
            return done.post();
        for (uint32_t i = 0; i < count; ++i)
            channel.send(record);
    };
    channel.add_handler(record_handler<local::session_forward_t>(send_round));
    pool.call_wait([&] { channel.start(); });
    constexpr uint32_t batch = 100;
    // One iteration is one round, but this thread sleeps and wakes once per 100 of them, so its
    // own waking hardly counts.
    while (state.KeepRunningBatch(batch)) {
        rounds = batch;
        pool.workers().post([&] { send_round(nullptr); });
        done.wait();
    }
    // The channel stops while the pool still runs, since `call_wait` needs a worker, and before
    // the join, since the receiver waits for messages until its peer is gone.
    pool.call_wait([&] { channel.stop(); });
    receiver.join();
    pool.stop();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * (state.range(0) + frame) * count));
}

// The suffixes matter: the reporter in bench/main.cpp pairs "/ours" with "/plain" by name. Real
// time is used because much of the work happens on threads whose CPU time is not counted by
// default.
#define COMPARE(what, size, count)                                                                           \
    BENCHMARK(plain)                                                                                         \
        ->Name(what "/plain")                                                                                \
        ->Args({size, count})                                                                                \
        ->UseRealTime()                                                                                      \
        ->Unit(benchmark::kMicrosecond);                                                                     \
    BENCHMARK(ours)->Name(what "/ours")->Args({size, count})->UseRealTime()->Unit(benchmark::kMicrosecond)

COMPARE("2 MB of screen", 2 << 20, 1);
// 65536 * 32 is the same 2 MiB as above, with 32 * 12 = 384 bytes of framing in place of 12.
COMPARE("2 MB of screen in 32 records", 65536, 32);
COMPARE("1000 records of 100 bytes", 100, 1000);
COMPARE("a round trip", 100, 1);

} // namespace
