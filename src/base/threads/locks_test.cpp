#include "base/threads/locks.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "base/errors/log.h"
#include "base/files/test_support.h"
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
TEST(call_guard, breaks_a_circle_of_closing_threads_and_tells_of_it) {
    const scratch_dir_t dir;
    log_set_file_path(dir / "log");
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
        EXPECT_EQ(read_file(dir / "log").find("wait for each other") != std::string::npos, count > 1);
    }
}

// While two threads wait for each other, one of them for a third as well, a fourth asks who waits for whom.
TEST(call_guard, waits_for_a_thread_that_is_in_a_circle) {
    call_guard_t first, second, third;
    std::atomic<int> inside = 0;
    std::atomic<bool> has_left = false;
    semaphore_t leave;
    const auto wait_for_all = [&] {
        for (++inside; inside < 4;)
            std::this_thread::yield();
    };
    std::thread busy([&] {
        const auto running = first.enter();
        wait_for_all();
        leave.wait();
    });
    std::thread one([&] {
        const auto running = first.enter(), also_running = third.enter();
        wait_for_all();
        second.close();
        has_left = true;
    });
    std::thread other([&] {
        const auto running = second.enter();
        wait_for_all();
        first.close();
    });
    wait_for_all();
    std::thread last([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20)); // most often the others wait by then
        third.close();
        EXPECT_TRUE(has_left);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(40));
    leave.post();
    for (std::thread* thread : {&busy, &one, &other, &last})
        thread->join();
}

} // namespace
} // namespace base
