/*
 * Tests the timers against the real clock: periods, single runs, stopping from outside and from
 * within the call, and the event that fires at a deadline. Lower limits on time are checked
 * exactly, while anything that a busy machine may delay is awaited with eventually() or a
 * semaphore.
 */
#include "base/threads/timers.h"

#include <gtest/gtest.h>

#include "base/system/clocks.h"
#include "base/threads/locks.h"
#include "base/threads/test_support.h"

namespace base {
namespace {

TEST(posix_timer, runs_periodically_until_it_is_stopped) {
    std::atomic<int> runs = 0;
    posix_timer_t timer([&] { ++runs; });
    EXPECT_FALSE(timer.is_running());
    timer.stop();
    // An hour, so no run comes from this start; it only gives the next one something to replace.
    timer.start(3600000000);
    EXPECT_TRUE(timer.is_running());

    const stopwatch_t stopwatch;
    timer.start(10000); // from now on with the new period
    EXPECT_TRUE(eventually([&] { return runs >= 5; }));
    // Five runs at 10000 microseconds each, the first after a full period.
    EXPECT_GE(stopwatch.elapsed(), 50000);
    timer.stop();
    EXPECT_FALSE(timer.is_running());
    const int before = runs;
    sleep_ms(30);
    EXPECT_EQ(runs, before);

    timer.start_once(1000);
    EXPECT_TRUE(eventually([&] { return runs == before + 1; }));
    EXPECT_FALSE(timer.is_running());
}

TEST(posix_timer, waits_for_its_call_when_it_stops_or_goes_away) {
    for (const bool is_stopped : {true, false}) {
        semaphore_t inside;
        auto value = std::make_unique<int>(); // touched by the call at its end
        {
            posix_timer_t timer([&] {
                inside.post();
                sleep_ms(20);
                ++*value;
            });
            timer.start_once(1);
            // The call is now certainly inside its 20 ms sleep, so a stop() or destructor that
            // didn't wait would leave the value at 0.
            inside.wait();
            if (is_stopped)
                timer.stop();
        }
        EXPECT_EQ(*value, 1);
    }
}

TEST(posix_timer, can_be_stopped_and_destroyed_by_its_own_call) {
    semaphore_t done;
    std::unique_ptr<posix_timer_t> timer;
    timer = std::make_unique<posix_timer_t>([&, still_mine = std::string("of the call")] {
        timer->stop();
        timer.reset();
        // The captured string is part of the callable, which the timer's thread still holds
        // although the timer is gone.
        EXPECT_EQ(still_mine, "of the call");
        done.post();
    });
    timer->start(1000);
    done.wait();
    // No one joins that thread; it has to notice by itself that the timer is gone.
    EXPECT_TRUE(eventually([] { return threads_named("timr") == 0; }));
}

TEST(posix_timer, never_runs_after_it_was_stopped) {
    for (int round = 0; round < 200; ++round) {
        int runs = 0; // not atomic: the sanitizer sees a late run
        posix_timer_t timer([&] { ++runs; });
        timer.start(50);
        // Odd rounds stop a timer that has had time to run, even ones stop it close to its first
        // expiry.
        if (round % 2)
            sleep_ms(1);
        timer.stop();
        // Needs no lock only because stop() has waited for the last run.
        ++runs;
    }
}

TEST(timer_thread, signals_once_at_the_last_deadline_that_was_set) {
    timer_thread_t timer;
    const stopwatch_t stopwatch;
    timer.schedule(3600000000);
    timer.schedule(30000);
    EXPECT_EQ(timer.wait(), wait_result_t::signalled);
    // The second deadline has replaced the hour.
    EXPECT_GE(stopwatch.elapsed(), 30000);
    EXPECT_EQ(timer.wait_for(20), wait_result_t::timed_out);
    timer.schedule(0);
    EXPECT_EQ(timer.wait(), wait_result_t::signalled);
    const stopwatch_t until_cancelled;
    timer.schedule(20000);
    timer.cancel();
    // If the machine was so slow that 20 ms passed before cancel() returned, the signal may
    // rightly have come, and the result doesn't count.
    const bool is_in_time = until_cancelled.elapsed() < 20000;
    EXPECT_TRUE(timer.wait_for(40) == wait_result_t::timed_out || !is_in_time);
}

} // namespace
} // namespace base
