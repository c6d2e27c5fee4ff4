#pragma once

#include "base/bytes/blob.h"

namespace base {

// Two lower-case digits for each byte; "(null)" without a block. Reading takes upper case too, and gives no
// block for "(null)", an empty text and whatever isn't pairs of digits.
string_t blob_to_hex(const blob_t& blob);
blob_t blob_from_hex(char_view_t text);

// RFC 4648 without the padding, as two-factor secrets are shown. The characters are the bytes of a block.
// Reading gives an empty block for anything but A-Z and 2-7, padding and lower case included.
blob_t base32_encode(const blob_t& blob);
blob_t base32_decode(const blob_t& characters);

} // namespace base
