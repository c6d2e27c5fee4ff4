#pragma once

#include "config/setting.h"

namespace app {

using namespace base;

// Records that user.conf holds as one text, with "," between their fields and ";" between them. The setting
// has the hexadecimal digits of that text and of a zero byte behind it, so that nobody reads it by chance.
string_t stored_text_read(const config_store_t& store, char_view_t key);
bool stored_text_write(config_store_t& store, char_view_t key, const string_t& text);

string_t stored_field(char_view_t text); // a blank takes the place of each "," and ";"

} // namespace app
