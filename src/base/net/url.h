#pragma once

#include <map>

#include "base/net/kv_list.h"
#include "base/net/url_path.h"
#include "base/text/string.h"

namespace base {

enum class url_part_t {
    scheme, // "https", "file" or "mailto"
    user,
    password,
    host,
    port,  // below 65536, as string_parse_uint16() reads it
    path,  // kept with "/" in front of each segment
    query, // kept as kv_list_t writes it
    fragment,
};

// A link or a local file as the desktop opens it, in checked parts:
//
//   https://user:password@host:port/path?query#fragment        mailto:user@host?query
//
// Paths are read with "/" or, on demand, with backslashes between their segments.
class url_t {
public:
    url_t() = default;
    explicit url_t(char_view_t text, bool backslash = false); // empty where the text is no URL

    // Both raise invalid_state_exception_t where the text doesn't fit the part; add_part() refuses one that
    // is there, and so do set_path() and set_query().
    void add_part(url_part_t part, char_view_t text, bool backslash = false);
    void set_part(url_part_t part, char_view_t text, bool backslash = false);
    void set_path(const url_path_t& segments);
    void set_query(const kv_list_t& list);

    bool is_empty() const { return parts_.empty(); }
    bool has_part(url_part_t part) const { return parts_.contains(part); }
    const string_t& get_part(url_part_t part) const; // raises key_not_found_exception_t without it
    url_path_t get_path(char_view_t separator = "/") const;
    kv_list_t get_query() const { return keyvalue_list_parse(get_part(url_part_t::query)); }

    // Raises key_not_found_exception_t where parts are there and the scheme isn't.
    string_t to_text(char_view_t separator = "/") const;

private:
    void parse(char_view_t text, bool backslash);
    string_t part_or_empty(url_part_t part) const { return has_part(part) ? get_part(part) : string_t(); }

    std::map<url_part_t, string_t> parts_;
};

} // namespace base
