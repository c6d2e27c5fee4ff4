#pragma once

#include "base/containers/array.h"
#include "base/text/string.h"

namespace base {

// The query of a URL: keys with their values, in the order in which they came.
//
//   kv_list_t().add("lang", "pt-br").add("page", "2").to_query()      lang=pt%2dbr&page=2
//
// Values are kept as a query holds them, percent-encoded. What raises leaves the list as it was.
class kv_list_t {
public:
    // Both take any text as the value. A key must be valid, and add() refuses one that is there.
    kv_list_t& add(char_view_t key, char_view_t value);
    void set(char_view_t key, char_view_t value);
    void add_all(const kv_list_t& other);

    const string_t& get(char_view_t key) const; // still encoded; raises without such a key
    bool is_empty() const { return pairs_.is_empty(); }
    string_t to_query() const;

private:
    friend kv_list_t keyvalue_list_parse(char_view_t query);

    struct pair_t {
        string_t key;
        string_t value;
    };
    const pair_t* find(char_view_t key) const;

    array_t<pair_t> pairs_;
};

// There is a key, and url_path_segment_is_valid() takes both.
bool kv_pair_is_valid(char_view_t key, char_view_t value);

// Reads a query; a key that is not valid raises. Of a repeated key the first one counts, and one without "="
// has an empty value. What is encoded already stays as it is, so the query means the same when it is written.
kv_list_t keyvalue_list_parse(char_view_t query);

} // namespace base
