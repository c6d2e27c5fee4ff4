/*
 * Checks the clocks against real sleeps, mostly with lower bounds, because a sleep may last longer
 * than asked.
 */
#include "base/system/clocks.h"

#include <gtest/gtest.h>

#include <ctime>

namespace base {
namespace {

TEST(clocks, count_in_their_units) {
    const uint64_t start = monotonic_ms();
    stopwatch_t stopwatch;
    sleep_ms(20);
    EXPECT_GE(stopwatch.elapsed(), 20000);
    EXPECT_GE(monotonic_ms() - start, 20u);
    // time() cuts off the fraction of a second, hence the tolerance.
    EXPECT_NEAR(static_cast<double>(wall_clock_us()) / 1e6, static_cast<double>(time(nullptr)), 2);
    // One hour in microseconds, more than 32 bits hold.
    stopwatch.set_elapsed(3600000000);
    EXPECT_GE(stopwatch.elapsed(), 3600000000);
}

TEST(scaled_clock, keeps_its_reading_when_its_speed_changes) {
    scaled_clock_t clock(true);
    clock.set_time(5000);
    clock.set_rate(1000);
    EXPECT_EQ(clock.now_ms(), 5000u);
    clock.set_paused(false);
    sleep_ms(10);
    const uint64_t fast = clock.now_ms();
    // At least 10 ms at rate 1000 add 10000 to the 5000 set before.
    EXPECT_GE(fast, 15000u);
    clock.set_rate(0.001);
    const uint64_t slow = clock.now_ms();
    EXPECT_GE(slow, fast);
    sleep_ms(10);
    // At rate 0.001, a gain of 100 would take about 100 seconds.
    EXPECT_LT(clock.now_ms() - slow, 100u);
    clock.set_paused(true);
    EXPECT_TRUE(clock.is_paused());
    clock.reset();
    EXPECT_FALSE(clock.is_paused());
    EXPECT_LT(clock.now_ms(), 100u);
}

} // namespace
} // namespace base
