#include "base/containers/string_lists.h"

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

string_t string_join(const string_array_t& items, char_view_t separator) {
    return join(items, separator);
}

void string_split(char_view_t text, string_array_t& out, char separator, bool keep_empty) {
    for (tokenizer_t pieces(text, {&separator, 1}, !keep_empty); pieces.has_token(); pieces.next())
        out.push(pieces.token());
}

} // namespace base
