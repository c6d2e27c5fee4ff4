/*
 * Runs AES-128 in CBC mode over a whole message in one call. Both public functions hand their
 * direction to run(), which sets up a fresh context, feeds in all the bytes, lets the final call
 * add or check the padding, and cuts the block to the size reached. A failure is logged and gives
 * an empty blob.
 */
#include "base/crypto/cipher.h"

#include <openssl/evp.h>

#include <cassert>

#include "base/crypto/openssl.h"
#include "base/errors/log.h"

namespace base {

namespace {

constexpr size_t block_size = 16;

enum direction_t : int { decryption, encryption };

blob_t run(direction_t direction, std::span<const uint8_t> key, std::span<const uint8_t> iv,
           std::span<const uint8_t> in) {
    assert(key.size() == block_size && iv.size() == block_size);
    const openssl_errors_t errors;
    const openssl_ptr<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new());
    // One block more than the input leaves room for the padding: 17 bytes need 32 and get 33,
    // which truncate() then cuts to 32.
    blob_t out = blob_alloc(static_cast<uint32_t>(in.size() + block_size));
    int size = 0;
    int rest = 0;
    if (EVP_CipherInit_ex2(context.get(), EVP_aes_128_cbc(), key.data(), iv.data(), direction, nullptr) > 0 &&
        EVP_CipherUpdate(context.get(), out.writable(), &size, in.data(), openssl_int(in.size())) > 0 &&
        EVP_CipherFinal_ex(context.get(), out.writable() + size, &rest) > 0) {
        out.truncate(size + rest);
        return out;
    }
    // A failed decryption may already have written plaintext here.
    out.wipe();
    log_write_l4("cipher", "can't %s: %S", direction == encryption ? "encrypt" : "decrypt", errors.text());
    return {};
}

} // namespace

blob_t aes_encrypt(std::span<const uint8_t> key, std::span<const uint8_t> iv,
                   std::span<const uint8_t> plaintext) {
    return run(encryption, key, iv, plaintext);
}

blob_t aes_decrypt(std::span<const uint8_t> key, std::span<const uint8_t> iv,
                   std::span<const uint8_t> ciphertext) {
    return run(decryption, key, iv, ciphertext);
}

} // namespace base
