#include "base/processes/process_waiter.h"

#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>

#include <csignal>
#include <optional>

#include "base/system/clocks.h"
#include "base/threads/service.h"
#include "base/threads/test_support.h"

namespace base {
namespace {

process_handle_t start_sleep() {
    char name[] = "sleep", seconds[] = "1000";
    char* const arguments[] = {name, seconds, nullptr};
    process_handle_t process;
    EXPECT_EQ(posix_spawnp(&process.pid, name, nullptr, nullptr, arguments, environ), 0);
    return process;
}

void end(const process_handle_t& process) {
    kill(process.pid, SIGKILL);
    waitpid(process.pid, nullptr, 0);
}

TEST(process_waiter, has_its_handler_run_once_when_the_process_ends) {
    worker_pool_t pool(4);
    pool.start();
    const process_handle_t process = start_sleep();
    std::atomic<int> runs = 0;
    std::optional<process_waiter_t> waiter(process);
    poll_service_t service(pool, *waiter, [&] { ++runs; });
    pool.call_wait([&] { service.start(); });
    EXPECT_EQ(threads_named("proc"), 1);
    sleep_ms(20);
    EXPECT_EQ(runs, 0);

    const stopwatch_t stopwatch;
    kill(process.pid, SIGKILL); // nobody has yet asked for its exit code
    EXPECT_TRUE(eventually([&] { return runs == 1; }));
    EXPECT_LT(stopwatch.elapsed(), 2500000);
    end(process);
    sleep_ms(50);
    EXPECT_EQ(runs, 1);

    pool.call_wait([&] { service.stop(); });
    waiter.reset();
    EXPECT_TRUE(eventually([] { return threads_named("proc") == 0; }));
}

TEST(process_waiter, can_be_aimed_at_another_process) {
    const process_handle_t first = start_sleep(), second = start_sleep();
    process_waiter_t waiter(first), same(first);
    end(first);
    EXPECT_EQ(waiter.wait(), wait_result_t::signalled);
    EXPECT_EQ(same.wait(), wait_result_t::signalled);
    waiter.set_process(first); // long gone
    EXPECT_EQ(waiter.wait(), wait_result_t::signalled);

    waiter.set_process(first);
    waiter.set_process(second);
    EXPECT_EQ(waiter.wait_for(20), wait_result_t::timed_out);
    waiter.set_process({});
    end(second);
    EXPECT_EQ(waiter.wait_for(20), wait_result_t::timed_out);
    same.set_process({});
    EXPECT_TRUE(eventually([] { return threads_named("proc") == 0; }));
}

} // namespace
} // namespace base
