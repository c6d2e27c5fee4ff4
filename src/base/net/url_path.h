#pragma once

#include "base/containers/string_lists.h"

namespace base {

// False for a text with a character that means something else in a URL or a file path: \ / * < | > ? " # and
// the tab and line feed. Such a text is neither a segment nor a key of a query (kv_list.h).
bool url_path_segment_is_valid(char_view_t segment);

// Each character of the separator separates. Raises exception_t where a segment is not valid.
string_array_t url_path_split(char_view_t separator, char_view_t text);

// A path as the segments between its separators: "/a//b/" has "a" and "b".
class url_path_t {
public:
    url_path_t() = default;
    url_path_t(string_t separator, char_view_t text)
        : segments_(url_path_split(separator, text)), separator_(std::move(separator)) {}

    bool is_empty() const { return segments_.is_empty(); }
    const string_t& separator() const { return separator_; }
    void set_separator(string_t separator) { separator_ = std::move(separator); }

    // These take any text and percent-encode it; the second drops a segment that is not valid, the third
    // first splits the text and raises as url_path_split() does.
    void append_encoded(char_view_t segment);
    void append_if_valid(char_view_t segment);
    void append_text(char_view_t text);

    string_t text() const; // the separator in front of each segment; the separator alone without any

private:
    string_array_t segments_;
    string_t separator_;
};

} // namespace base
