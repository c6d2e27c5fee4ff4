/*
 * Turns moments into local text; both formatters go through local_time, which reads the time zone
 * anew on each call.
 */
#include "base/system/dates.h"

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

string_t time_stamp_ms() {
    // One reading serves the seconds and the milliseconds, so they belong to the same moment.
    const uint64_t now = wall_clock_us();
    const tm t = local_time(static_cast<time_t>(now / 1000000));
    // tm counts years from 1900 and months from 0.
    return string_format("%04i-%02i-%02i %02i:%02i:%02i.%03i",
                         t.tm_year + 1900,
                         t.tm_mon + 1,
                         t.tm_mday,
                         t.tm_hour,
                         t.tm_min,
                         t.tm_sec,
                         now / 1000 % 1000);
}

string_t time_hm_text(time_t time) {
    const tm t = local_time(time);
    return string_format("%02i:%02i", t.tm_hour, t.tm_min);
}

} // namespace base
