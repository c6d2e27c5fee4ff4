/*
 * Checks on real threads that a pool can be started again after a stop, that calls keep their
 * order on the control thread, that a queued call goes to whichever worker is free, and that a
 * broadcast reaches each one. Latches and semaphores hold the workers in place, so that little
 * hangs on timing.
 */
#include "base/threads/worker_pool.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>

#include "base/threads/test_support.h"

namespace base {
namespace {

TEST(worker_pool, has_its_threads_while_it_runs) {
    worker_pool_t pool(2);
    for (int round = 0; round < 2; ++round) {
        // Counts calls that ran though the pool was stopped; looked at only after a whole round,
        // when a late run would show.
        int dropped = 0;
        pool.call([&] { ++dropped; });
        EXPECT_FALSE(pool.flush());
        pool.start();
        pool.start();
        for (const char* name : {"ctrl", "wrk0", "wrk1"})
            EXPECT_EQ(threads_named(name), 1) << name;
        std::vector<int> order;
        pool.call([&] {
            EXPECT_TRUE(pool.is_control_thread());
            pool.call([&] { order.push_back(1); }); // at once
            order.push_back(2);
        });
        pool.call([&] { order.push_back(3); });
        EXPECT_TRUE(pool.flush());
        EXPECT_THAT(order, testing::ElementsAre(1, 2, 3));
        EXPECT_THROW(pool.call_wait([] { throw invalid_state_exception_t(); }), invalid_state_exception_t);
        pool.stop();
        EXPECT_TRUE(eventually([] { // a thread is still listed for a moment after it was joined
            return threads_named("ctrl") + threads_named("wrk0") + threads_named("wrk1") == 0;
        }));
        EXPECT_EQ(dropped, 0);
    }
}

TEST(worker_pool, gives_each_call_to_a_free_worker) {
    worker_pool_t pool(4);
    pool.start();
    // The four workers and the test itself: past it, no worker is idle.
    std::latch all_busy(5);
    semaphore_t go_on, served;
    for (int i = 0; i < 4; ++i) {
        pool.workers().post([&] {
            all_busy.arrive_and_wait();
            go_on.wait();
        });
    }
    all_busy.arrive_and_wait();
    const auto serve = [&] { served.post(); };
    pool.workers().post(serve);
    EXPECT_FALSE(served.timed_wait(20));
    go_on.post(); // one worker is free, and has to do everything
    // Each round waits for one call and posts the next, so the single free worker must notice new
    // work again and again.
    for (int i = 0; i < 1000; ++i) {
        ASSERT_TRUE(served.timed_wait(30000));
        pool.workers().post(serve);
    }
    for (int i = 0; i < 3; ++i)
        go_on.post();
    pool.stop(); // before what the calls use goes
}

TEST(worker_pool, broadcasts_to_every_worker) {
    worker_pool_t pool(3);
    pool.start();
    // Opens only with three calls in it at once, so no worker can have run two of them.
    std::latch all(3);
    std::atomic<int> runs = 0;
    semaphore_t done;
    pool.broadcast(
        [&] {
            all.arrive_and_wait();
            ++runs;
            throw invalid_state_exception_t();
        },
        [&] {
            EXPECT_EQ(runs, 3);
            done.post();
        });
    EXPECT_TRUE(done.timed_wait(30000));
}

} // namespace
} // namespace base
