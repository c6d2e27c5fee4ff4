/*
 * Reads both texts into one map as the table is made, the preferred one first, and since a key
 * that is already there isn't replaced, this order alone decides which text counts.
 */
#include "config/text_table.h"

#include "base/text/escape.h"
#include "base/text/tokenizer.h"

namespace base {

text_table_t::text_table_t(char_view_t texts, char_view_t fallback_texts) {
    for (const char_view_t text : {texts, fallback_texts}) {
        for (tokenizer_t lines(text, "\r\n", true); lines.has_token(); lines.next()) {
            const string_t line = lines.token();
            // Only the first "=" divides, so values may contain more. Blanks are trimmed before
            // escapes are resolved, which keeps blanks that an escape produces.
            const size_t equals = line.view().find('=');
            if (equals == char_view_t::npos)
                log_write_l4(log_, "Skipped the line \"%S\"", line);
            else
                texts_.try_emplace(view_trim(line.view().substr(0, equals)),
                                   string_unescape(view_trim(line.view().substr(equals + 1))));
        }
    }
}

const string_t& text_table_t::lookup(char_view_t key) const {
    const auto found = texts_.find(key);
    if (found != texts_.end())
        return found->second;
    log_write_l5(log_, "There is no text for %S", key);
    return empty_string;
}

} // namespace base
