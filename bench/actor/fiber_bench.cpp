// A new message to another fiber and its answer, beside a bare swapcontext there and back. The end of a fiber
// that has set many messages aside, beside dropping them from a vector.

#include <benchmark/benchmark.h>
#include <ucontext.h>

#include <vector>

#include "actor/fiber.h"
#include "actor/scheduler.h"
#include "actor/wait.h"
#include "base/errors/log.h"

namespace {

using namespace fiber;

// Sets the cost of messages between fibers against bare counterparts: two context switches, and a
// vector that lets go of the same messages. The timed loops of ours run inside a fiber, as they
// receive, sleep and spawn there, and scheduler.run() drives them.
FIBER_MSG(ping_msg_t, (int, number));

void message_round_trip(benchmark::State& state) {
    log_set_switch(false);
    scheduler_t scheduler;
    fiber_create(scheduler, [&] {
        fiber_t& caller = calling_fiber();
        const auto answerer = fiber_spawn([&] {
            // The loop ends when no message is given. Each answer is one higher than its question,
            // so every round needs the result of the one before.
            while (const auto message = fiber_receive())
                caller.post(make_ref<ping_msg_t>(msg_cast<ping_msg_t>(*message)->number + 1));
        });
        int number = 0;
        for (auto _ : state) {
            answerer->post(make_ref<ping_msg_t>(number));
            number = msg_cast<ping_msg_t>(*fiber_receive())->number;
        }
        benchmark::DoNotOptimize(number);
    });
    scheduler.run();
}
BENCHMARK(message_round_trip)->Name("round trip between fibers/ours");

ucontext_t here, there;

void swapcontext_round_trip(benchmark::State& state) {
    std::vector<char> stack(65536);
    getcontext(&there);
    there.uc_stack = {.ss_sp = stack.data(), .ss_flags = 0, .ss_size = stack.size()};
    makecontext(
        &there,
        [] {
            // It must not return: with no uc_link that would end the thread. One iteration is thus
            // two switches, there and back.
            for (;;)
                swapcontext(&there, &here);
        },
        0);
    for (auto _ : state)
        swapcontext(&here, &there);
}
BENCHMARK(swapcontext_round_trip)->Name("round trip between fibers/plain");

constexpr int backlog = 50000;

void end_with_backlog(benchmark::State& state) {
    log_set_switch(false);
    scheduler_t scheduler;
    fiber_create(scheduler, [&] {
        for (auto _ : state) {
            state.PauseTiming();
            const auto worker = fiber_spawn([] { fiber_sleep(1000000); });
            for (int i = 0; i < 2 * backlog; ++i) {
                // At 50,000 the worker gets a turn and puts what has come behind its sleep; the
                // later 50,000 are posted without another pause.
                if (i == backlog)
                    fiber_sleep(1); // the first half is set aside
                worker->post(make_ref<ping_msg_t>(i));
            }
            state.ResumeTiming();
            worker->quit();
        }
    });
    scheduler.run();
}
BENCHMARK(end_with_backlog)->Name("end with 100000 messages/ours");

void drop_backlog(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<ref_ptr<msg_t>> messages;
        for (int i = 0; i < 2 * backlog; ++i)
            messages.push_back(make_ref<ping_msg_t>(i));
        state.ResumeTiming();
        // Each message has its only reference here, so this frees them all within the measured
        // time.
        messages.clear();
    }
}
BENCHMARK(drop_backlog)->Name("end with 100000 messages/plain");

} // namespace
