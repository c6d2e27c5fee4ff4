/*
 * Checks the texts under two time zones set through TZ, and the conversions both ways.
 */
#include "base/system/dates.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <regex>

namespace base {
namespace {

TEST(dates, are_written_in_the_time_zone_of_the_process) {
    setenv("TZ", "UTC0", 1);
    EXPECT_EQ(time_hm_text(1709328309), "21:25");
    // In TZ a minus means east of Greenwich: 21:25 plus 2:40 is 00:05 the next day.
    setenv("TZ", "XYZ-2:40", 1); // its user has come to another country
    EXPECT_EQ(time_hm_text(1709328309), "00:05");
    EXPECT_TRUE(
        std::regex_match(time_stamp_ms().c_str(), std::regex(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3})")));
    // Later tests in this process get the default zone again.
    unsetenv("TZ");
    tzset();
}

TEST(dates, are_counted_in_microseconds) {
    EXPECT_EQ(us_to_timespec(1500000).tv_nsec, 500000000);
    EXPECT_EQ(timespec_to_us(us_to_timespec(1500000)), 1500000u);
}

} // namespace
} // namespace base
