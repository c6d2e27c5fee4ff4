#include "base/system/dates.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <regex>

#include "base/errors/exception.h"

namespace base {
namespace {

class dates : public testing::Test {
protected:
    void use_zone(const char* zone) { setenv("TZ", zone, 1); }
    ~dates() override {
        unsetenv("TZ");
        tzset();
    }
};

TEST_F(dates, are_written_in_the_time_zone_of_the_process) {
    use_zone("UTC0");
    EXPECT_EQ(time_hm_text(1709328309), "21:25");
    use_zone("XYZ-2:40");                           // its user has come to another country
    EXPECT_EQ(date_text(1709328309), "2024-03-02"); // 21:25:09 of the day before in UTC
    EXPECT_EQ(time_hm_text(1709328309), "00:05");
    EXPECT_EQ(us_to_seconds(date_to_us(2024, 3, 2)), 1709328000u);
    EXPECT_TRUE(
        std::regex_match(time_stamp_ms().c_str(), std::regex(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3})")));
    EXPECT_TRUE(std::regex_match(time_stamp_ms(true).c_str(), std::regex(R"(\d{17})")));
}

TEST_F(dates, begin_at_midnight_in_summer_too) {
    use_zone("CET-1CEST,M3.5.0,M10.5.0/3");
    for (const int32_t month : {1, 3, 7, 10}) {
        const auto start = static_cast<time_t>(us_to_seconds(date_to_us(2024, month, 31)));
        EXPECT_EQ(time_hm_text(start), "00:00") << month;
        EXPECT_TRUE(date_text(start).ends_with("-31")) << month;
    }
}

TEST(durations, are_split_and_written) {
    struct {
        uint32_t seconds;
        const char* text;
    } const cases[] = {
        {59, "00 : 00 : 59"},
        {60, "00 : 01 : 00"},
        {3661, "01 : 01 : 01"},
        {90000, "25 : 00 : 00"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(duration_hms_text(c.seconds), c.text);
    EXPECT_EQ(duration_days(86399999), 0u);
    EXPECT_EQ(duration_days(86400000), 1u);
    EXPECT_EQ(duration_minute_of_hour(3599999), 59u);
    EXPECT_EQ(duration_second_of_minute(3599999), 59u);
    EXPECT_EQ(duration_millisecond(3599999), 999u);
    EXPECT_EQ(us_to_timespec(1500000).tv_nsec, 500000000);
    EXPECT_EQ(timespec_to_us(us_to_timespec(1500000)), 1500000u);
    EXPECT_EQ(timeval_to_us({1, 500000}), 1500000u);
}

TEST(time_of_day, is_read_in_the_unit_that_is_asked_for) {
    const auto parse = [](int32_t unit) { return time_of_day_parse(unit, "%H:%M:%S", "01:02:03"); };
    EXPECT_EQ(parse(0), (time_of_day_t{1, 2, 3}));
    EXPECT_EQ(parse(1), (time_of_day_t{0, 62, 3}));
    EXPECT_EQ(parse(2), (time_of_day_t{0, 0, 3723}));
    EXPECT_THROW(time_of_day_parse(0, "%H:%M", "noon"), strconv_exception_t);
}

} // namespace
} // namespace base
