#include "security/stored_text.h"

#include <algorithm>

namespace app {

string_t stored_text_read(const config_store_t& store, char_view_t key) {
    const blob_t bytes = config_read_blob(store, key);
    char_view_t text = bytes.is_set() ? text_of(bytes) : char_view_t();
    if (text.starts_with("\xEF\xBB\xBF"))
        text.remove_prefix(3);
    if (text.ends_with('\0'))
        text.remove_suffix(1);
    return text;
}

bool stored_text_write(config_store_t& store, char_view_t key, const string_t& text) {
    const blob_t bytes(bytes_of(char_view_t(text.c_str(), text.length() + 1)));
    return config_write_blob(store, layer_id_t::user, key, bytes);
}

string_t stored_field(char_view_t text) {
    std::string field(text);
    std::ranges::replace_if(
        field, [](char c) { return c == ',' || c == ';'; }, ' ');
    return field;
}

} // namespace app
