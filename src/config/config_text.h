#pragma once

#include "base/containers/hash_table.h"
#include "base/errors/log.h"

namespace base {

using config_table_t = hash_table_t<string_t, string_t>;

// The form in which files and built-in texts hold settings:
//
//   # a line that begins with "#" is a comment
//   kl.ui.window_title = Kelvane
//
// The last line of a key counts. Blanks around key and value don't, so a value can't begin or end with one;
// "\n", "\r", "\t" and "\\" stand for the characters that a line can't hold. Lines without "=" are logged by
// their number, since their text may be a secret, and skipped.
config_table_t config_parse_text(char_view_t text, const log_source_t& log);
string_t config_format_text(const config_table_t& table); // sorted by key

bool config_key_is_valid(char_view_t key); // a line can hold it

} // namespace base
