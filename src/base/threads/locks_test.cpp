#include "base/threads/locks.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "base/threads/test_support.h"

namespace base {
namespace {

TEST(call_guard, waits_for_the_calls_of_other_threads_and_refuses_new_ones) {
    call_guard_t guard;
    semaphore_t inside, leave;
    std::atomic<bool> has_left = false;
    std::thread caller([&] {
        const auto running = guard.enter();
        inside.post();
        leave.wait();
        has_left = true;
    });
    inside.wait();
    std::thread closer([&] {
        guard.close();
        EXPECT_TRUE(has_left);
    });
    EXPECT_TRUE(eventually([&] { return !guard.enter(); }));
    leave.post();
    closer.join();
    caller.join();
}

TEST(call_guard, closes_from_inside) {
    std::optional<call_guard_t> guard(std::in_place);
    const auto outer = guard->enter();
    const auto inner = guard->enter();
    guard->close();
    guard.reset(); // its object is gone; the calls still leave it
}

// Each thread is in a call and closes the guard that the next one is in.
TEST(call_guard, breaks_a_circle_of_closing_threads) {
    for (const size_t count : {1u, 2u, 5u}) {
        std::vector<call_guard_t> guards(count);
        std::vector<std::thread> threads;
        std::atomic<size_t> inside = 0;
        for (size_t i = 0; i < count; ++i) {
            threads.emplace_back([&, i] {
                const auto running = guards[i].enter();
                ++inside;
                while (inside < count)
                    std::this_thread::yield();
                guards[(i + 1) % count].close();
            });
        }
        for (std::thread& thread : threads)
            thread.join();
    }
}

} // namespace
} // namespace base
