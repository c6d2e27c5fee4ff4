#pragma once

#include "base/text/string.h"

namespace base {

// A text with a secret in it, for as long as it is needed: its bytes are overwritten at the end of its scope.
// Reserve the length first where it grows, or the bytes stay behind in the memory that it had before.
//
//   secret_text_t encoded{base64_encode(login)};
struct secret_text_t : string_t {
    ~secret_text_t() { wipe(); }
};

} // namespace base
