#pragma once

#include "base/containers/array.h"
#include "base/containers/list.h"
#include "base/containers/ref_ptr.h"
#include "base/text/string.h"

namespace base {

using string_list_t = list_t<string_t>;
using string_array_t = array_t<string_t>;

// A list with several owners.
struct shared_string_list_t : ref_object_t {
    string_list_t items;
};

string_t string_join(const string_list_t& items, char_view_t separator);
string_t string_join(const string_array_t& items, char_view_t separator);

// Appends the pieces between the separators, in order.
void string_split(char_view_t text, string_array_t& out, char separator, bool keep_empty);

string_t string_snake_to_camel(char_view_t text);             // foo_bar: FooBar
string_t string_strip_enclosing(char_view_t text, char mark); // only where both ends carry the mark

// A clean relative path: quotes and blanks around it, backslashes, empty, "." and ".." parts are gone, so it
// never climbs out of the directory under which it is applied.
string_t path_normalize(char_view_t path);

} // namespace base
