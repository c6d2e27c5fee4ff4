#include "base/text/tokenizer.h"

#include <algorithm>

namespace base {

tokenizer_t::tokenizer_t(string_t text, char_view_t delimiters, bool skip_empty)
    : text_(std::move(text)), delimiters_(delimiters), skip_empty_(skip_empty) {
    find_token(0);
}

bool tokenizer_t::next() {
    return has_token() && find_token(end_ + 1);
}

bool tokenizer_t::find_token(uint32_t start) {
    const uint32_t length = text_.length();
    for (start_ = start; start_ <= length; start_ = end_ + 1) {
        end_ =
            static_cast<uint32_t>(std::min<size_t>(text_.view().find_first_of(delimiters_, start_), length));
        if (end_ > start_ || !skip_empty_)
            return true;
    }
    return false;
}

} // namespace base
