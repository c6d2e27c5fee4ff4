#include "config/config_text.h"

#include <map>

#include "base/text/escape.h"

namespace base {

config_table_t config_parse_text(char_view_t text, const log_source_t& log) {
    constexpr char_view_t byte_order_mark = "\xEF\xBB\xBF"; // of editors on other systems
    if (text.starts_with(byte_order_mark))
        text.remove_prefix(byte_order_mark.size());
    config_table_t table;
    for (uint32_t number = 1; !text.empty(); ++number) {
        const char_view_t line = text.substr(0, text.find('\n'));
        text = view_from(text, line.size() + 1);
        if (line.empty() || line.front() == '#')
            continue;
        const size_t equals = line.find('=');
        if (equals == line.npos) {
            log_write_l4(log, "line %u has no \"=\"", number);
            continue;
        }
        table.insert_or_assign(view_trim(line.substr(0, equals)),
                               config_unescape(view_trim(line.substr(equals + 1))));
    }
    return table;
}

string_t config_format_text(const config_table_t& table) {
    string_t text;
    for (const auto& [key, value] : std::map<char_view_t, char_view_t>(table.begin(), table.end())) {
        text += key;
        text += "=";
        text += config_escape(value);
        text += "\n";
    }
    return text;
}

bool config_key_is_valid(char_view_t key) {
    return !key.starts_with('#') && key.find_first_of("=\n") == key.npos && view_trim(key) == key;
}

} // namespace base
