/*
 * Computes digests and HMACs with OpenSSL, in one call for bytes at hand and through hash_t for
 * bytes in pieces. file_digest() feeds a file to a hash_t chunk by chunk, so that its size doesn't
 * matter to memory. A failing digest raises an exception, while an unreadable file or a failed
 * HMAC gives an empty blob.
 */
#include "base/crypto/digest.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <array>
#include <cerrno>

#include "base/files/file.h"

namespace base {

namespace {

blob_t digest_of(const EVP_MD* digest, std::span<const uint8_t> bytes) {
    const openssl_errors_t errors;
    blob_t out = blob_alloc(EVP_MD_get_size(digest));
    if (!EVP_Digest(bytes.data(), bytes.size(), out.writable(), nullptr, digest, nullptr))
        errors.raise("A digest");
    return out;
}

} // namespace

const EVP_MD* openssl_digest(hash_algorithm_t algorithm) {
    switch (algorithm) {
    case hash_algorithm_t::sha256:
        return EVP_sha256();
    case hash_algorithm_t::sha1:
        return EVP_sha1();
    case hash_algorithm_t::md5:
        return EVP_md5();
    case hash_algorithm_t::sha512:
        return EVP_sha512();
    }
    // Reached just by a value outside the enumeration. Without a default label, the compiler can
    // warn of an enumerator that has no case.
    return nullptr;
}

blob_t sha256_blob(std::span<const uint8_t> bytes) {
    return digest_of(EVP_sha256(), bytes);
}

blob_t sha1_blob(std::span<const uint8_t> bytes) {
    return digest_of(EVP_sha1(), bytes);
}

blob_t md5_blob(std::span<const uint8_t> bytes) {
    return digest_of(EVP_md5(), bytes);
}

hash_t::hash_t(hash_algorithm_t algorithm) : context_(EVP_MD_CTX_new()) {
    const openssl_errors_t errors;
    if (!EVP_DigestInit_ex2(context_.get(), openssl_digest(algorithm), nullptr))
        errors.raise("A digest");
}

void hash_t::update(std::span<const uint8_t> bytes) {
    const openssl_errors_t errors;
    if (!EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()))
        errors.raise("A digest");
}

// Ends the computation. Nothing here initialises the context again, so another digest needs
// another hash_t.
blob_t hash_t::final() {
    const openssl_errors_t errors;
    blob_t out = blob_alloc(EVP_MD_CTX_get_size(context_.get()));
    if (!EVP_DigestFinal_ex(context_.get(), out.writable(), nullptr))
        errors.raise("A digest");
    return out;
}

blob_t file_digest(const string_t& path, hash_algorithm_t algorithm) {
    const fd_handle_t file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file.is_valid())
        return {};
    hash_t hash(algorithm);
    std::array<uint8_t, 32768> chunk;
    size_t count = chunk.size();
    // A full chunk means there may be more. 70000 bytes come as 32768, 32768 and 4464; exactly
    // 32768 take a second read, which brings 0 and adds nothing to the digest.
    while (count == chunk.size()) {
        count = read_fully(file.fd(), chunk);
        // A short count is either the end of the file or a failure, and errno tells them apart.
        // This relies on read_fully() leaving errno at 0 when it meets the end.
        if (count < chunk.size() && errno != 0)
            return {};
        hash.update({chunk.data(), count});
    }
    return hash.final();
}

blob_t hmac_sha1(std::span<const uint8_t> key, std::span<const uint8_t> data) {
    if (key.empty())
        return {};
    const openssl_errors_t errors;
    // SHA-1 gives 20 bytes.
    blob_t out = blob_alloc(20);
    const bool is_made = HMAC(
        EVP_sha1(), key.data(), openssl_int(key.size()), data.data(), data.size(), out.writable(), nullptr);
    return is_made ? out : blob_t();
}

} // namespace base
