#include "channels/files/file_texts.h"

#include <ctime>

#include "base/text/display_text.h"
#include "base/text/format.h"

namespace app {

string_t shown_file_name(char_view_t name) {
    constexpr size_t most_letters = 1000;
    const string_t line = harmless_line(name, most_letters);
    return line.is_empty() && !name.empty() ? string_t("\ufffd") : line; // else it would have none
}

string_t format_file_size(uint64_t bytes, bool octets) {
    constexpr const char* units[][2] = {{"B", "o"},
                                        {"KiB", "Kio"},
                                        {"MiB", "Mio"},
                                        {"GiB", "Gio"},
                                        {"TiB", "Tio"},
                                        {"PiB", "Pio"},
                                        {"EiB", "Eio"}};
    if (bytes <= 1024)
        return string_format("%llu %s", bytes, units[0][octets]);
    auto size = static_cast<double>(bytes);
    size_t unit = 0;
    for (; size > 1024; ++unit)
        size /= 1024;
    return string_format("%.2f %s", size, units[unit][octets]);
}

string_t format_file_time(uint64_t us) {
    const auto seconds = static_cast<time_t>(us / 1'000'000);
    tm time = {};
    char text[1024];
    tzset(); // the time zone may have changed since the start
    const bool is_known = localtime_r(&seconds, &time) && strftime(text, sizeof(text), "%c", &time) > 0;
    return is_known ? text : "";
}

} // namespace app
