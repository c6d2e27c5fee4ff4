/*
 * Splits paths into folder and name, joins them again and orders them by folder, then name, then
 * text.
 */
#include "protocol/peer/file_path.h"

#include <tuple>

namespace peer {

std::strong_ordering operator<=>(const file_path_record_t& a, const file_path_record_t& b) {
    return std::tie(a.directory, a.name, a.text) <=> std::tie(b.directory, b.name, b.text);
}

void path_split(char_view_t path, file_path_record_t& record) {
    // In "/c.txt" the separator is at 0, so the directory is empty, as for a bare "c.txt".
    const size_t separator = path.find_last_of("/\\");
    const bool has_separator = separator != char_view_t::npos;
    record.directory = has_separator ? path.substr(0, separator) : char_view_t();
    record.name = has_separator ? path.substr(separator + 1) : path;
}

string_t path_join(const file_path_record_t& record) {
    const bool is_joined = !record.directory.is_empty() && !record.name.is_empty();
    string_t path = is_joined ? record.directory + "/" + record.name : record.name;
    // The directory may still hold "\" from the split.
    path.replace_char('\\', '/');
    return path;
}

} // namespace peer
