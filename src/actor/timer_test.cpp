#include "actor/timer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <vector>

#include "actor/test_run.h"
#include "actor/wait.h"

namespace fiber {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

TEST(timer, expires_once_for_its_last_start) {
    run_in_fiber([] {
        timer_t timer, cancelled;
        const auto start = steady_clock::now();
        cancelled.start(1);
        cancelled.cancel();
        timer.start(1);
        timer.start(20);
        EXPECT_TRUE(msg_cast<timer_t::expired_msg_t>(*fiber_receive(), timer));
        EXPECT_GE(steady_clock::now() - start, milliseconds(20));
        fiber_sleep(5);
        EXPECT_FALSE(calling_fiber().has_messages());
    });
}

// The expiry may lie in the queue already, even after another wait has seen it and left it there.
TEST(timer, takes_back_an_expiry_that_nobody_has_received) {
    run_in_fiber([] {
        fiber_t& self = calling_fiber();
        {
            timer_t gone, restarted;
            gone.start(1);
            restarted.start(1);
            self.post(make_ref<number_msg_t>(1));
            fiber_sleep(5);
            self.post(make_ref<number_msg_t>(2));
            restarted.start(100000);
        }
        EXPECT_EQ(value_of(fiber_receive()), 1);
        EXPECT_EQ(value_of(fiber_receive()), 2);
        EXPECT_FALSE(self.has_messages());
    });
}

TEST(backoff_timer, waits_longer_each_time_up_to_its_maximum) {
    struct {
        backoff_settings_t settings;
        std::vector<uint32_t> delays;
    } const cases[] = {
        {{}, {1000, 0, 0}}, // an attempt may follow at once after the first
        {default_backoffs[0], {1500, 500, 500}},
        {default_backoffs[1], {300000, 300000}},
        {default_backoffs[2], {1000, 5000, 10000, 15000}},
        {default_backoffs[3],
         {1000, 5000, 25000, 125000, 625000, 625000, 625000, 625000, 625000, 625000, 625000, 625000}},
    };
    run_in_fiber([&] {
        for (const auto& c : cases) {
            backoff_timer_t timer(c.settings);
            std::vector<uint32_t> delays;
            for (size_t i = 0; i < c.delays.size(); ++i)
                delays.push_back(timer.start());
            EXPECT_EQ(delays, c.delays);
        }

        backoff_timer_t timer(default_backoffs[4]);
        EXPECT_EQ(timer.start(7), 1007u);
        EXPECT_EQ(timer.start(), 5000u);
        timer.step_back();
        EXPECT_EQ(timer.start(), 5000u);
        timer.reset();
        EXPECT_EQ(timer.start(), 1000u);

        backoff_timer_t quick({.maximum_ms = 5});
        quick.start();
        EXPECT_TRUE(msg_cast<backoff_timer_t::expired_msg_t>(*fiber_receive(), quick));
    });
}

} // namespace
} // namespace fiber
