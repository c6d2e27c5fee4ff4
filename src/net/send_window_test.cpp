/*
 * Drives send_window_t with made-up moments instead of a real clock, so what it learns depends on
 * numbers alone. A simulated line turns the window's current size into a speed, reports blocks at
 * that pace, and the tests look at the level that comes of it.
 */
#include "net/send_window.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace vorlix {
namespace {

using std::chrono::microseconds;

// A row of full blocks over a line of so many bytes in a millisecond, which needs so much in flight for that.
void send_much(send_window_t& window, double speed, uint32_t in_flight, uint32_t blocks) {
    // Starts at the clock's zero in each call, and moves on by what each block takes.
    send_window_t::moment_t now;
    for (uint32_t i = 0; i < blocks; ++i) {
        // A window smaller than what the line needs in flight gets only its share of the speed. At
        // level 0, 8192 of 49152 bytes give a sixth: at 1000 bytes in a millisecond, a block of
        // 2048 takes 12288 microseconds.
        const double part = std::min(1.0, static_cast<double>(window.size()) / in_flight);
        now += microseconds(static_cast<int64_t>(1000 * window.block_size() / (speed * part)));
        window.add_sent(window.block_size(), now);
    }
}

TEST(send_window, has_a_size_for_each_level) {
    const struct {
        int32_t level;
        uint32_t size, block, lower, upper;
    } cases[] = {
        {0, 8192, 2048, 5461, 10922},
        {1, 16384, 2730, 10922, 21845},
        {5, 49152, 8192, 32768, 65536},
        {31, 262144, 43690, 174762, 349525},
        {40, 262144, 43690, 174762, 349525},
    };
    send_window_t window;
    uint32_t before = 0;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.level);
        // The level returned is that of the case before; 40 has to give the same sizes as 31.
        EXPECT_EQ(window.set_level(c.level), before);
        before = std::min(c.level, 31);
        EXPECT_EQ(window.size(), c.size);
        EXPECT_EQ(window.block_size(), c.block);
        EXPECT_EQ(window.lower_mark(), c.lower);
        EXPECT_EQ(window.upper_mark(), c.upper);
    }
}

TEST(send_window, rises_for_as_long_as_the_line_carries_more) {
    const struct {
        double speed;
        uint32_t in_flight;
        uint32_t level;
    } cases[] = {
        {1000, 1000, 1},    // the first step is always tried
        {1000, 49152, 6},   // from level 5 on, nothing is gained
        {1000, 1 << 20, 31} // a fast and long line
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.in_flight);
        send_window_t window;
        send_much(window, c.speed, c.in_flight, 2000);
        EXPECT_EQ(window.level(), c.level);
        // With 1 << 20 bytes needed in flight, the 262144 of level 31 reach a quarter of the
        // speed, 250.
        EXPECT_NEAR(window.throughput(), c.speed * std::min(1.0, 1.0 * window.size() / c.in_flight), 5);
    }
}

TEST(send_window, learns_nothing_while_the_line_waits_for_us_or_its_level_is_fixed) {
    send_window_t window;
    // Each twentieth send is below the block size of 2048, so at most 19 full blocks come in a
    // row.
    for (int i = 1; i < 1000; ++i)
        EXPECT_FALSE(window.add_sent(i % 20 ? 4096 : 100, send_window_t::moment_t(microseconds(i))));
    window.set_level(3);
    send_much(window, 1000, 1 << 20, 100);
    EXPECT_EQ(window.level(), 3u);
    window.set_level(-1);
    // Released from 3, the level goes on from there, and 21 full blocks are enough for one step.
    send_much(window, 1000, 1 << 20, 21);
    EXPECT_EQ(window.level(), 4u);
}

} // namespace
} // namespace vorlix
