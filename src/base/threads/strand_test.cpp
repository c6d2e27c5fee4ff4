/*
 * Tests that a strand keeps its calls in order and apart on a pool with several workers, and that
 * none of them outlives it. Plain variables stand where a lock would otherwise be needed, so an
 * overlap shows up as a wrong value or a data race.
 */
#include "base/threads/strand.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/threads/test_support.h"
#include "base/threads/worker_pool.h"

namespace base {
namespace {

TEST(strand, runs_its_calls_one_at_a_time_and_in_order) {
    worker_pool_t pool(4);
    pool.start();
    constexpr int threads = 4, calls = 5000;
    std::vector<int> last(threads, -1); // not atomic: the sanitizer sees two calls that run at once
    int count = 0;
    {
        strand_t strand(pool.workers());
        std::vector<std::thread> posters;
        for (int thread = 0; thread < threads; ++thread) {
            posters.emplace_back([&, thread] {
                for (int call = 0; call < calls; ++call)
                    strand.post([&, thread, call] {
                        // Order is promised for each poster, not between them; the first call, 0,
                        // finds the initial -1.
                        EXPECT_EQ(last[thread], call - 1);
                        last[thread] = call;
                        ++count;
                    });
            });
        }
        for (std::thread& poster : posters)
            poster.join();
        // Queued behind all 20000 posts, so once it returns they have run and count can be read
        // here.
        EXPECT_TRUE(strand.send([&] { EXPECT_TRUE(strand.is_current()); }));
        EXPECT_FALSE(strand.is_current());
        EXPECT_EQ(count, threads * calls);
    }
}

TEST(strand, leaves_nothing_running_when_it_goes) {
    worker_pool_t pool(2);
    pool.start();
    for (int round = 0; round < 200; ++round) {
        // Declared before the strand and so destroyed after it; a call that ran later would touch
        // freed memory. The 40 calls are more than one turn of run() takes.
        const auto alive = std::make_unique<int>(1);
        strand_t strand(pool.workers());
        for (int call = 0; call < 40; ++call)
            strand.post([&alive] { EXPECT_EQ(*alive, 1); });
    }
}

} // namespace
} // namespace base
