#include "channels/files/file_texts.h"

#include <strings.h>

#include <ctime>

#include "base/text/format.h"

namespace app {

bool file_info_less(const file_order_t& order, const peer::file_info_t& a, const peer::file_info_t& b) {
    if (a.path == ".." || b.path == "..")
        return a.path == ".." && b.path != "..";
    if (a.is_folder() != b.is_folder())
        return a.is_folder();
    const auto less = [&](auto one, auto other) { return order.is_ascending ? one < other : other < one; };
    if (order.column == file_column_t::time)
        return less(a.mtime, b.mtime);
    if (order.column == file_column_t::size && !a.is_folder())
        return less(a.size, b.size);
    if (order.column == file_column_t::type && !a.is_folder()) {
        const string_t one = a.extension(), other = b.extension();
        if (!one.is_empty() && !other.is_empty())
            return strcasecmp(one.c_str(), other.c_str()) < 0;
    }
    return less(strcasecmp(a.path.c_str(), b.path.c_str()), 0);
}

string_t format_file_size(uint64_t bytes, bool octets, bool exact) {
    constexpr const char* units[][2] = {{"B", "o"},
                                        {"KiB", "Kio"},
                                        {"MiB", "Mio"},
                                        {"GiB", "Gio"},
                                        {"TiB", "Tio"},
                                        {"PiB", "Pio"},
                                        {"EiB", "Eio"}};
    const string_t all = string_format("%llu %s", bytes, units[0][octets]);
    if (bytes <= 1024)
        return all;
    auto size = static_cast<double>(bytes);
    size_t unit = 0;
    for (; size > 1024; ++unit)
        size /= 1024;
    const string_t text = string_format("%.2f %s", size, units[unit][octets]);
    return exact ? text + " (" + all + ")" : text;
}

string_t format_file_time(uint64_t us) {
    const auto seconds = static_cast<time_t>(us / 1'000'000);
    tm time = {};
    char text[1024];
    const bool is_known = localtime_r(&seconds, &time) && strftime(text, sizeof(text), "%c", &time) > 0;
    return is_known ? text : "";
}

} // namespace app
