#pragma once

#include "base/text/string.h"

namespace base {

// Walks the fields of a separated text:
//   for (tokenizer_t fields(line, ";", false); fields.has_token(); fields.next()) use(fields.token());
//
// A text with n delimiters has n + 1 fields; with skip_empty only those that hold something.
class tokenizer_t {
public:
    tokenizer_t(string_t text, char_view_t delimiters, bool skip_empty);

    bool has_token() const { return start_ <= text_.length(); }
    string_t token() const {
        return has_token() ? string_t(text_.view().substr(start_, end_ - start_)) : string_t();
    }
    bool next(); // false, and no token, behind the last field

private:
    bool find_token(uint32_t start);

    string_t text_;
    string_t delimiters_;
    bool skip_empty_;
    uint32_t start_ = 0; // one past the text's length when there is no token
    uint32_t end_ = 0;
};

} // namespace base
