#include "base/text/text_tools.h"

#include "base/text/ascii.h"
#include "base/text/tokenizer.h"

namespace base {

namespace {

string_t join(const auto& items, char_view_t separator) {
    string_t joined;
    bool is_first = true;
    for (const string_t& item : items) {
        if (!is_first)
            joined += separator;
        joined += item;
        is_first = false;
    }
    return joined;
}

} // namespace

string_t string_join(const string_list_t& items, char_view_t separator) {
    return join(items, separator);
}

string_t string_join(const string_array_t& items, char_view_t separator) {
    return join(items, separator);
}

void string_split(char_view_t text, string_array_t& out, char separator, bool keep_empty) {
    for (tokenizer_t pieces(text, {&separator, 1}, !keep_empty); pieces.has_token(); pieces.next())
        out.push(pieces.token());
}

string_t string_snake_to_camel(char_view_t text) {
    string_t camel;
    for (tokenizer_t parts(text, "_", true); parts.has_token(); parts.next()) {
        const string_t part = parts.token();
        camel.append(ascii_to_upper(part.char_at(0)));
        camel += part.substr(1);
    }
    return camel;
}

string_t string_strip_enclosing(char_view_t text, char mark) {
    const bool is_enclosed = text.size() >= 2 && text.front() == mark && text.back() == mark;
    return is_enclosed ? text.substr(1, text.size() - 2) : text;
}

string_t path_normalize(char_view_t path) {
    path = path.substr(0, path.find('\0')); // where the system stops reading it
    string_array_t kept;
    for (tokenizer_t parts(view_trim(path, "\n\r \""), "/\\", true); parts.has_token(); parts.next()) {
        const string_t token = parts.token();
        const char_view_t part = view_trim(token);
        if (!part.empty() && part != "." && part != "..")
            kept.push(part);
    }
    string_t normalized = string_join(kept, "/");
    if (normalized.ends_with(":"))
        normalized += "/";
    return normalized;
}

} // namespace base
