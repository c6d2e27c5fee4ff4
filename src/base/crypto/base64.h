#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/blob.h"

namespace base {

// Base64 with the standard alphabet and "=" padding: on one line, or in lines of 64 characters that each end
// with a line feed.
string_t base64_encode(std::span<const uint8_t> bytes, bool with_lines = false);

// Takes one line, blanks around it aside. Without a block when the text is empty or no Base64.
blob_t base64_decode(char_view_t text);

// The same for a text, which travels in units of the given kind.
string_t string_to_base64(const string_t& text, code_unit_kind_t kind = code_unit_kind_t::unit_narrow_bom,
                          bool with_lines = false);
string_t string_from_base64(char_view_t text, code_unit_kind_t kind = code_unit_kind_t::unit_narrow_bom);

} // namespace base
