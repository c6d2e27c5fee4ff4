#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/blob.h"
#include "base/crypto/openssl.h"
#include "base/errors/log.h"

namespace base {

// Encrypts and decrypts whole blocks of bytes; each call stands alone. On failure a call logs why, gives
// false and leaves out as it was.
class cipher_t {
public:
    // What protects stored values and datagrams: a key, a block and an initialisation vector of 16 bytes
    // each, and padding that always adds 1 to 16 bytes.
    static constexpr uint32_t aes_128_cbc = 5;

    // The other kinds, up to 39, are in the table of the .cpp. Those that OpenSSL no longer has by default
    // (RC4) and those that authenticate fail at every call: a tag has no place here.
    explicit cipher_t(uint32_t kind = aes_128_cbc);

    // Key and iv may be longer than the cipher needs, but not shorter.
    bool encrypt(std::span<const uint8_t> key, std::span<const uint8_t> iv,
                 std::span<const uint8_t> plaintext, blob_t& out) const;
    bool decrypt(std::span<const uint8_t> key, std::span<const uint8_t> iv,
                 std::span<const uint8_t> ciphertext, blob_t& out) const;

    // With the 16-byte key that pbkdf2_sha256 makes of the password.
    bool encrypt_password(char_view_t password, std::span<const uint8_t> iv,
                          std::span<const uint8_t> plaintext, blob_t& out) const;
    bool decrypt_password(char_view_t password, std::span<const uint8_t> iv,
                          std::span<const uint8_t> ciphertext, blob_t& out) const;

private:
    enum direction_t : int { decryption, encryption };
    bool run(direction_t direction, std::span<const uint8_t> key, std::span<const uint8_t> iv,
             std::span<const uint8_t> in, blob_t& out) const;
    bool run_password(direction_t direction, char_view_t password, std::span<const uint8_t> iv,
                      std::span<const uint8_t> in, blob_t& out) const;

    openssl_ptr<EVP_CIPHER> cipher_;
    log_source_t log_{"cipher"};
};

} // namespace base
