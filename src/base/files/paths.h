#pragma once

#include "base/text/string.h"

namespace base {

// Paths as texts. The separator is always "/".

// Puts "/" in front of each part that isn't empty. Nothing is removed: an empty base gives a path that starts
// at the root.
string_t path_join(const string_t& base, char_view_t sub, char_view_t name = {});

// The same without doubling a slash at the end of the path.
string_t path_append(const string_t& path, char_view_t component);

// What a user typed or pasted, without the blanks, quotes, line breaks and slashes around it.
string_t path_clean(char_view_t path);
string_t path_file_name(char_view_t path); // "" where the path ends with a separator
inline bool path_is_absolute(char_view_t path) {
    return path.starts_with('/');
}

// Expands each word as a shell does: "~", variables, wildcards. The blanks between the words stay. The texts
// come from files, so no command in them is run: a word that holds one stays as it is, like one that is no
// valid shell word.
string_t shell_expand_words(char_view_t text);

} // namespace base
