#include "actor/timer.h"

#include <gtest/gtest.h>

#include <chrono>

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

} // namespace
} // namespace fiber
