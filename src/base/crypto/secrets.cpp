/*
 * Makes random bytes, compares secrets and derives digests and keys from passwords. The random
 * generator and the key derivation raise an exception when OpenSSL fails, so a caller doesn't get
 * a block that was left unfilled.
 */
#include "base/crypto/secrets.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

namespace base {

blob_t random_blob(uint32_t length) {
    const openssl_errors_t errors;
    blob_t blob = blob_alloc(length);
    if (RAND_bytes_ex(nullptr, blob.writable(), length, 0) != 1)
        errors.raise("The random generator");
    return blob;
}

bool secrets_equal(std::span<const uint8_t> a, std::span<const uint8_t> b) {
    // The sizes are compared first because CRYPTO_memcmp() takes one length for both. It reads all
    // the bytes even after a difference.
    return !a.empty() && a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

blob_t password_digest(char_view_t password, std::span<const uint8_t> salt) {
    // Keeps password and salt apart: "ab" with salt "c" would otherwise hash the same bytes as "a"
    // with salt "bc".
    constexpr uint8_t separator[] = {0};
    hash_t hash(hash_algorithm_t::sha256);
    hash.update(bytes_of(password));
    hash.update(separator);
    hash.update(salt);
    return hash.final();
}

blob_t pbkdf2(hash_algorithm_t algorithm, char_view_t password, std::span<const uint8_t> salt,
              uint32_t iterations, uint32_t key_length) {
    const openssl_errors_t errors;
    blob_t key = blob_alloc(key_length);
    if (!PKCS5_PBKDF2_HMAC(password.data(),
                           openssl_int(password.size()),
                           salt.data(),
                           openssl_int(salt.size()),
                           openssl_int(iterations),
                           openssl_digest(algorithm),
                           openssl_int(key_length),
                           key.writable()))
        errors.raise("The key derivation");
    return key;
}

blob_t pbkdf2_sha256(char_view_t password, uint32_t key_length) {
    // Another salt or count would give other keys than those already stored or used by peers.
    return pbkdf2(hash_algorithm_t::sha256, password, {}, 1000, key_length);
}

} // namespace base
