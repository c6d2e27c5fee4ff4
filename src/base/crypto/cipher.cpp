#include "base/crypto/cipher.h"

#include <openssl/evp.h>

#include <climits>
#include <iterator>

#include "base/crypto/secrets.h"

namespace base {

namespace {

// By kind. The gaps are GCM, CCM and the pairs of CBC with HMAC: their tag has no place here.
constexpr const char* names[40] = {
    "NULL",        "RC4",         "RC4-40",       "RC4-HMAC-MD5",                                // from 0
    "AES-128-ECB", "AES-128-CBC", "AES-128-CFB1", "AES-128-CFB8", "AES-128-CFB",  "AES-128-OFB", // from 4
    "AES-128-CTR", nullptr,       nullptr,        "AES-128-XTS",  "AES-128-WRAP",                // from 10
    "AES-192-ECB", "AES-192-CBC", "AES-192-CFB1", "AES-192-CFB8", "AES-192-CFB",  "AES-192-OFB", // from 15
    "AES-192-CTR", nullptr,       nullptr,        "AES-192-WRAP",                                // from 21
    "AES-256-ECB", "AES-256-CBC", "AES-256-CFB1", "AES-256-CFB8", "AES-256-CFB",  "AES-256-OFB", // from 25
    "AES-256-CTR", nullptr,       nullptr,        "AES-256-XTS",  "AES-256-WRAP",                // from 31
};

} // namespace

cipher_t::cipher_t(uint32_t kind) {
    const openssl_errors_t errors;
    if (kind < std::size(names) && names[kind])
        cipher_.reset(EVP_CIPHER_fetch(nullptr, names[kind], nullptr));
}

bool cipher_t::encrypt(std::span<const uint8_t> key, std::span<const uint8_t> iv,
                       std::span<const uint8_t> plaintext, blob_t& out) const {
    return run(encryption, key, iv, plaintext, out);
}

bool cipher_t::decrypt(std::span<const uint8_t> key, std::span<const uint8_t> iv,
                       std::span<const uint8_t> ciphertext, blob_t& out) const {
    return run(decryption, key, iv, ciphertext, out);
}

bool cipher_t::encrypt_password(char_view_t password, std::span<const uint8_t> iv,
                                std::span<const uint8_t> plaintext, blob_t& out) const {
    return run_password(encryption, password, iv, plaintext, out);
}

bool cipher_t::decrypt_password(char_view_t password, std::span<const uint8_t> iv,
                                std::span<const uint8_t> ciphertext, blob_t& out) const {
    return run_password(decryption, password, iv, ciphertext, out);
}

bool cipher_t::run_password(direction_t direction, char_view_t password, std::span<const uint8_t> iv,
                            std::span<const uint8_t> in, blob_t& out) const {
    blob_t key = pbkdf2_sha256(password, 16);
    const bool is_done = run(direction, key, iv, in, out);
    key.wipe();
    return is_done;
}

bool cipher_t::run(direction_t direction, std::span<const uint8_t> key, std::span<const uint8_t> iv,
                   std::span<const uint8_t> in, blob_t& out) const {
    const char* task = direction == encryption ? "encrypt" : "decrypt";
    if (!cipher_) {
        log_write_l4(log_, "can't %s: there is no such cipher", task);
        return false;
    }
    const int block_size = EVP_CIPHER_get_block_size(cipher_.get());
    if (key.size() < static_cast<size_t>(EVP_CIPHER_get_key_length(cipher_.get())) ||
        iv.size() < static_cast<size_t>(EVP_CIPHER_get_iv_length(cipher_.get())) ||
        in.size() > static_cast<size_t>(INT_MAX - block_size)) {
        log_write_l4(log_, "can't %s: the key, the initialisation vector or the data has a wrong size", task);
        return false;
    }

    const openssl_errors_t errors;
    const openssl_ptr<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new());
    blob_t result = blob_alloc(static_cast<uint32_t>(in.size() + block_size));
    int size = 0;
    int rest = 0;
    const char* step = nullptr;
    if (EVP_CipherInit_ex2(context.get(), cipher_.get(), key.data(), iv.data(), direction, nullptr) <= 0)
        step = "at the start";
    else if (EVP_CipherUpdate(
                 context.get(), result.writable(), &size, in.data(), static_cast<int>(in.size())) <= 0)
        step = "the data";
    else if (EVP_CipherFinal_ex(context.get(), result.writable() + size, &rest) <= 0)
        step = "the end";
    if (step) {
        result.wipe();
        log_write_l4(log_, "can't %s %s: %S", task, step, errors.text());
        return false;
    }
    result.truncate(size + rest);
    out = std::move(result);
    return true;
}

} // namespace base
