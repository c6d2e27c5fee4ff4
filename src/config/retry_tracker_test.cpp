#include "config/retry_tracker.h"

#include <gtest/gtest.h>

namespace base {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

TEST(retry_tracker, makes_each_wait_longer_until_a_success) {
    retry_tracker_t tracker;
    auto now = retry_tracker_t::now();
    EXPECT_FALSE(tracker.blocked(7, now));
    for (const int wait : {1, 10, 20, 60, 300, 3600, 86400, 86400, 86400}) {
        SCOPED_TRACE(wait);
        tracker.failed(7, now);
        EXPECT_TRUE(tracker.blocked(7, now));
        EXPECT_TRUE(tracker.blocked(7, now + seconds(wait) - milliseconds(1)));
        EXPECT_FALSE(tracker.blocked(8, now));
        now += seconds(wait);
        EXPECT_FALSE(tracker.blocked(7, now));
    }
    tracker.failed(7, now);
    tracker.succeeded(7, now + seconds(1));
    EXPECT_FALSE(tracker.blocked(7, now));
    tracker.failed(7, now);
    EXPECT_FALSE(tracker.blocked(7, now + seconds(1)));
}

TEST(retry_tracker, forgets_who_has_been_quiet_for_a_month) {
    retry_tracker_t tracker;
    auto now = retry_tracker_t::now();
    for (int i = 0; i < 7; ++i)
        tracker.failed(7, now);
    now += std::chrono::hours(30 * 24);
    tracker.failed(7, now);
    EXPECT_TRUE(tracker.blocked(7, now));
    EXPECT_FALSE(tracker.blocked(7, now + seconds(1)));
}

// He knows one password, and guesses another on the same connection.
TEST(retry_tracker, forgives_only_what_was_before) {
    retry_tracker_t tracker;
    const auto now = retry_tracker_t::now();
    tracker.failed(7, now);
    tracker.failed(7, now + seconds(5));
    tracker.succeeded(7, now + seconds(4));
    EXPECT_TRUE(tracker.blocked(7, now + seconds(5)));
    EXPECT_FALSE(tracker.blocked(7, now + seconds(6))) << "it counts as the first one";
}

} // namespace
} // namespace base
