#include "base/system/dates.h"

#include "base/errors/exception.h"
#include "base/system/clocks.h"
#include "base/text/format.h"

namespace base {

namespace {

tm local_time(time_t time) {
    tm fields{};
    tzset(); // the time zone may have changed since the start
    localtime_r(&time, &fields);
    return fields;
}

} // namespace

string_t time_stamp_ms(bool compact) {
    const uint64_t now = wall_clock_us();
    const tm t = local_time(static_cast<time_t>(us_to_seconds(now)));
    return string_format(
        runtime_format(compact ? "%04i%02i%02i%02i%02i%02i%03i" : "%04i-%02i-%02i %02i:%02i:%02i.%03i"),
        t.tm_year + 1900,
        t.tm_mon + 1,
        t.tm_mday,
        t.tm_hour,
        t.tm_min,
        t.tm_sec,
        now / 1000 % 1000);
}

string_t date_text(time_t time) {
    const tm t = local_time(time);
    return string_format("%04i-%02i-%02i", t.tm_year + 1900, t.tm_mon + 1, t.tm_mday);
}

string_t time_hm_text(time_t time) {
    const tm t = local_time(time);
    return string_format("%02i:%02i", t.tm_hour, t.tm_min);
}

string_t duration_hms_text(uint32_t seconds) {
    return string_format("%02u : %02u : %02u", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

time_of_day_t time_of_day_parse(int32_t unit, const string_t& format, const string_t& text) {
    tm t{};
    if (!strptime(text.c_str(), format.c_str(), &t))
        throw strconv_exception_t(text, "time");
    if (unit == 1)
        return {0, t.tm_hour * 60 + t.tm_min, t.tm_sec};
    if (unit == 2)
        return {0, 0, t.tm_hour * 3600 + t.tm_min * 60 + t.tm_sec};
    return {t.tm_hour, t.tm_min, t.tm_sec};
}

uint64_t date_to_us(int32_t year, int32_t month, int32_t day) {
    tm t{};
    t.tm_year = year - 1900;
    t.tm_mon = month - 1;
    t.tm_mday = day;
    t.tm_isdst = -1; // whatever holds on that day
    return seconds_to_us(mktime(&t));
}

} // namespace base
