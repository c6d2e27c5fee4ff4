/*
 * Tests thread_t, the spinlock and the semaphore. Semaphores hold a thread inside its entry or let
 * it through, so that the checks on its state don't depend on timing.
 */
#include "base/threads/thread.h"

#include <gtest/gtest.h>

#include <mutex>

#include "base/threads/locks.h"
#include "base/threads/test_support.h"

namespace base {
namespace {

TEST(thread, runs_under_its_name_and_can_run_again) {
    semaphore_t go_on;
    string_t name;
    int runs = 0;
    thread_t thread([&] {
        name = current_thread_name();
        ++runs;
        go_on.wait();
    });
    // Never started, so there is nothing to wait for.
    thread.join();
    EXPECT_FALSE(thread.is_running());

    ASSERT_EQ(thread.start("dns"), 0);
    EXPECT_NE(thread.start("again"), 0);
    EXPECT_TRUE(thread.is_running());
    EXPECT_FALSE(thread.is_self());
    // Until this post the entry can't end, which makes the checks above it certain.
    go_on.post();
    thread.join();
    thread.join();
    EXPECT_FALSE(thread.is_running());
    EXPECT_EQ(name, "dns");

    // Posted ahead, so this run ends without help. It is deliberately not joined: the next start()
    // has to do that itself.
    go_on.post();
    ASSERT_EQ(thread.start("a name that the kernel cuts"), 0);
    ASSERT_TRUE(eventually([&] { return !thread.is_running(); }));
    // The kernel keeps 15 characters and a terminating null.
    EXPECT_EQ(name, "a name that the");

    go_on.post();
    ASSERT_EQ(thread.start("not joined before"), 0);
    thread.join();
    EXPECT_EQ(runs, 3);
}

TEST(spinlock, keeps_threads_apart) {
    spinlock_t lock;
    int count = 0;
    const auto work = [&] {
        for (int i = 0; i < 20000; ++i) {
            const std::lock_guard guard(lock);
            // A plain int, so that without the lock increments could get lost and the sum fall
            // short of 40000.
            ++count;
        }
    };
    thread_t one(work), other(work);
    one.start("one");
    other.start("other");
    one.join();
    other.join();
    EXPECT_EQ(count, 40000);
}

TEST(semaphore, counts_and_runs_out_of_time) {
    semaphore_t semaphore;
    EXPECT_FALSE(semaphore.timed_wait(0));
    EXPECT_FALSE(semaphore.timed_wait(20));
    semaphore.post();
    semaphore.post();
    // Two posts are worth two waits; the third finds nothing.
    EXPECT_TRUE(semaphore.timed_wait(0));
    semaphore.wait();
    EXPECT_FALSE(semaphore.timed_wait(0));

    thread_t poster([&] { semaphore.post(); });
    poster.start("poster");
    EXPECT_TRUE(semaphore.timed_wait(10000));
}

} // namespace
} // namespace base
