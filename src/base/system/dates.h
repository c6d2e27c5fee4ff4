#pragma once

#include <sys/time.h>

#include <cstdint>
#include <ctime>

#include "base/text/string.h"

namespace base {

constexpr uint64_t seconds_to_us(uint64_t s) {
    return s * 1000000;
}
constexpr uint64_t us_to_seconds(uint64_t us) {
    return us / 1000000;
}
constexpr uint64_t timeval_to_us(const timeval& time) {
    return seconds_to_us(time.tv_sec) + time.tv_usec;
}
constexpr uint64_t timespec_to_us(const timespec& time) {
    return seconds_to_us(time.tv_sec) + time.tv_nsec / 1000;
}
constexpr timespec us_to_timespec(uint64_t us) {
    return {.tv_sec = static_cast<time_t>(us_to_seconds(us)),
            .tv_nsec = static_cast<long>(us % 1000000 * 1000)};
}

// The parts of a duration in milliseconds.
constexpr uint64_t duration_days(uint64_t ms) {
    return ms / 86400000;
}
constexpr uint64_t duration_minute_of_hour(uint64_t ms) {
    return ms % 3600000 / 60000;
}
constexpr uint64_t duration_second_of_minute(uint64_t ms) {
    return ms % 60000 / 1000;
}
constexpr uint64_t duration_millisecond(uint64_t ms) {
    return ms % 1000;
}

// Texts, in the process's time zone.
string_t time_stamp_ms(bool compact = false); // now: "2024-03-01 17:05:09.120", or "20240301170509120"
string_t date_text(time_t time);              // "2024-03-01"
string_t time_hm_text(time_t time);           // "17:05"
string_t duration_hms_text(uint32_t seconds); // "25 : 00 : 00"

struct time_of_day_t {
    int32_t hours = 0;
    int32_t minutes = 0;
    int32_t seconds = 0;

    friend bool operator==(const time_of_day_t&, const time_of_day_t&) = default;
};

// Reads a text with a format of strptime. Unit 1 gives the hours in minutes, and unit 2 everything in
// seconds. Raises strconv_exception_t where the text doesn't fit.
time_of_day_t time_of_day_parse(int32_t unit, const string_t& format, const string_t& text);

uint64_t date_to_us(int32_t year, int32_t month, int32_t day); // the midnight with which the day begins

} // namespace base
