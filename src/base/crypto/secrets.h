#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/blob.h"
#include "base/crypto/digest.h"

namespace base {

// From the cryptographic generator. Raises an exception when that fails: no key is ever made without it.
blob_t random_blob(uint32_t length);

// The one way to compare digests, keys, tokens and fingerprints: how long it takes tells nothing about where
// they differ. An empty secret equals nothing, not even another one, so that a missing one lets nobody in.
bool secrets_equal(std::span<const uint8_t> a, std::span<const uint8_t> b);

// The digest under which passwords are stored and checked: SHA-256 of the password, a zero byte and the salt.
blob_t password_digest(char_view_t password, std::span<const uint8_t> salt);

// PBKDF2 with HMAC of the given digest. The key is the caller's to wipe.
blob_t pbkdf2(hash_algorithm_t algorithm, char_view_t password, std::span<const uint8_t> salt,
              uint32_t iterations, uint32_t key_length);
// The fixed form of stored values and of datagrams between peers: SHA-256, no salt, 1000 iterations.
blob_t pbkdf2_sha256(char_view_t password, uint32_t key_length);

} // namespace base
