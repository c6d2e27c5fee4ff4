#pragma once

#include "base/containers/hash_table.h"
#include "base/errors/log.h"
#include "base/net/url.h"
#include "base/text/string.h"

namespace base {

// Both tables are made from embedded texts with a "key = value" on each line. Values hold the escapes that
// string_unescape() knows, and the first of several equal keys counts.

// The texts of the user interface in one language. A second language fills the gaps.
class text_table_t {
public:
    text_table_t(char_view_t texts, char_view_t fallback_texts);

    // Empty, and logged, where neither language has the key. The reference holds as long as the table.
    const string_t& lookup(char_view_t key) const;

private:
    log_source_t log_{"base.text_table"};
    hash_table_t<string_t, string_t> texts_;
};

// The help and web links, under keys that end in ".href". The user's language replaces the first "${LOCALE}".
class web_link_table_t {
public:
    // Only https links get in; one that names this program in its host must lead to a ".com".
    web_link_table_t(char_view_t links, const string_t& locale);

    url_t lookup(char_view_t name) const; // empty, and logged, where there is none

private:
    log_source_t log_{"base.web_link_table"};
    hash_table_t<string_t, url_t> links_;
};

} // namespace base
