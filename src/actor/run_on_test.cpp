#include "actor/run_on.h"

#include <gtest/gtest.h>

#include <chrono>
#include <stdexcept>
#include <thread>

#include "actor/test_run.h"
#include "actor/wait.h"
#include "base/threads/msg_loop.h"

namespace fiber {
namespace {

TEST(run_on, makes_only_the_calling_fiber_wait) {
    msg_loop_t thread;
    thread.start("worker");
    run_in_fiber([&] {
        semaphore_t other_has_run;
        fiber_spawn([&] { other_has_run.post(); });
        bool is_there = false;
        EXPECT_TRUE(fiber_run_on(thread, [&] {
            other_has_run.wait(); // for ever, if the other fiber had to wait too
            is_there = thread.is_current();
        }));
        EXPECT_TRUE(is_there);
        EXPECT_FALSE(calling_fiber().has_messages());
    });
}

TEST(run_on, raises_what_the_call_raised) {
    msg_loop_t thread;
    thread.start("worker");
    run_in_fiber([&] {
        EXPECT_THROW(fiber_run_on(thread, [] { throw std::out_of_range("too far"); }), std::out_of_range);
        EXPECT_TRUE(fiber_run_on(thread, [] {})); // both go on
    });
}

TEST(run_on, returns_when_the_thread_ends) {
    msg_loop_t thread;
    run_in_fiber([&] {
        EXPECT_FALSE(fiber_run_on(thread, [] { ADD_FAILURE(); }));
        thread.start("worker");

        // What was posted before the thread ends still runs.
        int runs = 0;
        const auto add_caller = [&] {
            fiber_spawn([&] { EXPECT_TRUE(fiber_run_on(thread, [&] { ++runs; })); });
        };
        semaphore_t go_on;
        thread.post([&] { go_on.wait(); });
        add_caller();
        add_caller();
        fiber_sleep(1);
        std::thread stopper([&] { thread.stop(); });
        go_on.post();
        stopper.join();
        EXPECT_EQ(runs, 2);
        EXPECT_FALSE(fiber_run_on(thread, [] { ADD_FAILURE(); }));
    });
}

TEST(run_on, drops_a_call_that_waits_and_stays_for_one_that_runs_when_the_fiber_is_to_end) {
    for (const bool scheduler_quits : {false, true}) {
        msg_loop_t thread;
        thread.start("worker");
        semaphore_t has_begun, go_on;
        bool is_over = false;
        std::thread releaser;
        run_in_fiber([&] {
            const auto running = fiber_spawn([&] {
                int local = 0;
                EXPECT_TRUE(fiber_run_on(thread, [&] {
                    has_begun.post();
                    go_on.wait();
                    local = 5;
                }));
                EXPECT_EQ(local, 5);
                is_over = true;
                EXPECT_FALSE(fiber_receive()); // it is told again
            });
            fiber_sleep(1);
            has_begun.wait();
            auto waiting = fiber_spawn([&] { EXPECT_FALSE(fiber_run_on(thread, [] { ADD_FAILURE(); })); });
            fiber_sleep(1);
            { const fiber_quit_guard_t guard(waiting); }
            EXPECT_FALSE(is_over);

            releaser = std::thread([&] {
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                go_on.post();
            });
            if (scheduler_quits)
                calling_fiber().scheduler().quit();
            else
                running->quit();
        });
        releaser.join();
        EXPECT_TRUE(is_over);
    }
}

} // namespace
} // namespace fiber
