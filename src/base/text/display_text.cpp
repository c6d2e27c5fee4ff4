#include "base/text/display_text.h"

#include <ctime>

#include "base/text/format.h"

namespace base {

string_t format_duration(uint64_t ms) {
    const uint64_t seconds = ms / 1000;
    return string_format("%02u:%02u:%02u", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

string_t local_time_stamp() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    tzset(); // the time zone may have changed since the start
    localtime_r(&now, &local);
    return string_format("%04i-%02i-%02i, %02i:%02i",
                         local.tm_year + 1900,
                         local.tm_mon + 1,
                         local.tm_mday,
                         local.tm_hour,
                         local.tm_min);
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
