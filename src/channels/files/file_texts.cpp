#include "channels/files/file_texts.h"

#include <ctime>

#include "base/text/format.h"
#include "base/text/utf8.h"

namespace app {

string_t shown_file_name(char_view_t name) {
    constexpr char32_t delete_character = 0x7F, line_separator = 0x2028, paragraph_separator = 0x2029;
    std::string shown;
    for (size_t at = 0; at < name.size();) {
        const char32_t c = utf8_decode(name, at);
        const bool is_text =
            c >= ' ' && (c < delete_character || c > 0x9F) && c != line_separator && c != paragraph_separator;
        // They change the direction of all that follows: "fdp.exe" would be read as "exe.pdf".
        const bool turns = (c >= 0x202A && c <= 0x202E) || (c >= 0x2066 && c <= 0x2069);
        utf8_append(shown, is_text && !turns ? c : replacement_character);
    }
    return shown;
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
