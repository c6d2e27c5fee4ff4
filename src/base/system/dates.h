/*
 * Converts between seconds, microseconds and timespec in whole numbers, and declares the local
 * time texts.
 */
#pragma once

#include <cstdint>
#include <ctime>

#include "base/text/string.h"

namespace base {

constexpr uint64_t seconds_to_us(uint64_t s) {
    return s * 1000000;
}
// Nanoseconds short of a microsecond are dropped: 1999 count as 1.
constexpr uint64_t timespec_to_us(const timespec& time) {
    return seconds_to_us(time.tv_sec) + time.tv_nsec / 1000;
}
// 1500000 gives 1 s and 500000000 ns.
constexpr timespec us_to_timespec(uint64_t us) {
    return {.tv_sec = static_cast<time_t>(us / 1000000), .tv_nsec = static_cast<long>(us % 1000000 * 1000)};
}

// Texts, in the process's time zone.
string_t time_stamp_ms();           // now: "2024-03-01 17:05:09.120"
string_t time_hm_text(time_t time); // "17:05"

} // namespace base
