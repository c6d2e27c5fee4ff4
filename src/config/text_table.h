#pragma once

#include "base/containers/hash_table.h"
#include "base/errors/log.h"
#include "base/text/string.h"

namespace base {

// Texts under their keys, such as those of the user interface in one language. A second language fills the
// gaps.
//
// They are made from embedded texts with a "key = value" on each line. Values hold the escapes that
// string_unescape() knows, and the first of several equal keys counts.
class text_table_t {
public:
    explicit text_table_t(char_view_t texts, char_view_t fallback_texts = {});

    // Empty, and logged, where neither language has the key. The reference holds as long as the table.
    const string_t& lookup(char_view_t key) const;

private:
    log_source_t log_{"base.text_table"};
    hash_table_t<string_t, string_t> texts_;
};

} // namespace base
