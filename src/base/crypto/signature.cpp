/*
 * Verifies an Ed25519 signature with a public key read from PEM text; whatever fails on the way
 * makes the answer false.
 */
#include "base/crypto/signature.h"

#include <openssl/evp.h>
#include <openssl/pem.h>

#include "base/crypto/openssl.h"

namespace base {

bool ed25519_verify(char_view_t public_key, std::span<const uint8_t> bytes,
                    std::span<const uint8_t> signature) {
    const openssl_errors_t errors;
    const bio_handle_t text(BIO_new_mem_buf(public_key.data(), openssl_int(public_key.size())));
    const openssl_ptr<EVP_PKEY> key(text ? PEM_read_bio_PUBKEY(text.get(), nullptr, nullptr, nullptr)
                                         : nullptr);
    const openssl_ptr<EVP_MD_CTX> context(EVP_MD_CTX_new());
    // The kind is checked because a key of another kind could verify signatures of its own.
    // Comparing with 1 matters: a negative error code would count as true.
    return key && context && EVP_PKEY_is_a(key.get(), "ED25519") == 1 &&
           EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(), bytes.data(), bytes.size()) ==
               1;
}

} // namespace base
