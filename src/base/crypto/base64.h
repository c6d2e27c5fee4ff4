#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/blob.h"

namespace base {

// Base64 with the standard alphabet and "=" padding, on one line.
string_t base64_encode(std::span<const uint8_t> bytes);

// Takes one line, blanks around it aside. Without a block when the text is empty or no Base64.
blob_t base64_decode(char_view_t text);

} // namespace base
