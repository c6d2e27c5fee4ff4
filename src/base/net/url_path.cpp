#include "base/net/url_path.h"

#include "base/errors/exception.h"
#include "base/text/percent.h"
#include "base/text/tokenizer.h"

namespace base {

bool url_path_segment_is_valid(char_view_t segment) {
    return segment.find_first_of("\\/*<|>?\"#\t\n") == segment.npos;
}

string_array_t url_path_split(char_view_t separator, char_view_t text) {
    string_array_t segments;
    for (tokenizer_t it(text, separator, true); it.has_token(); it.next()) {
        const string_t& segment = segments.push(it.token());
        if (!url_path_segment_is_valid(segment))
            throw exception_t("Incorrect path for parsing. '" + segment + "' is invalid part of path");
    }
    return segments;
}

void url_path_t::append_encoded(char_view_t segment) {
    if (!segment.empty())
        segments_.push(percent_encode(segment));
}

void url_path_t::append_if_valid(char_view_t segment) {
    if (url_path_segment_is_valid(segment))
        append_encoded(segment);
}

void url_path_t::append_text(char_view_t text) {
    for (const string_t& segment : url_path_split(separator_, text))
        append_encoded(segment);
}

string_t url_path_t::text() const {
    if (is_empty())
        return separator_;
    string_t text;
    for (const string_t& segment : segments_)
        text += separator_ + segment;
    return text;
}

} // namespace base
