#pragma once

#include <span>

#include "base/bytes/blob.h"

namespace base {

// What protects datagrams: AES-128 in CBC mode, with padding that always adds 1 to 16 bytes. The key and the
// initialisation vector have 16 bytes each. Without a block on failure, of which the log tells the reason.
blob_t aes_encrypt(std::span<const uint8_t> key, std::span<const uint8_t> iv,
                   std::span<const uint8_t> plaintext);
blob_t aes_decrypt(std::span<const uint8_t> key, std::span<const uint8_t> iv,
                   std::span<const uint8_t> ciphertext);

} // namespace base
