#include "base/text/display_text.h"

#include <ctime>

#include "base/text/format.h"

namespace base {

namespace {

std::tm local_now() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    tzset(); // the time zone may have changed since the start
    localtime_r(&now, &local);
    return local;
}

} // namespace

string_t format_duration(uint64_t microseconds, bool with_seconds) {
    const uint64_t seconds = microseconds / 1'000'000;
    string_t text = string_format("%02u:%02u", seconds / 3600, seconds / 60 % 60);
    if (with_seconds)
        text += string_format(":%02u", seconds % 60);
    return text;
}

string_t local_clock_text() {
    const std::tm now = local_now();
    return string_format("%02d:%02d", now.tm_hour, now.tm_min);
}

string_t local_time_stamp() {
    const std::tm now = local_now();
    return string_format("%04i-%02i-%02i, %02i:%02i",
                         now.tm_year + 1900,
                         now.tm_mon + 1,
                         now.tm_mday,
                         now.tm_hour,
                         now.tm_min);
}

string_t format_thousands(uint32_t number) {
    if (number < 1'000'000)
        return string_format("%u", number);
    string_t groups;
    for (; number >= 1000; number /= 1000)
        groups = string_format(" %03u", number % 1000) + groups;
    return string_format("%u", number) + groups;
}

string_t uuid_to_string(std::span<const uint8_t, 16> bytes) {
    string_t text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        const bool starts_group = i == 4 || i == 6 || i == 8 || i == 10;
        text += string_format("%s%02x", starts_group ? "-" : "", bytes[i]);
    }
    return text;
}

} // namespace base
