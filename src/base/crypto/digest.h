#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/blob.h"
#include "base/crypto/openssl.h"

namespace base {

enum class hash_algorithm_t : uint32_t { sha256, sha1, md5, sha512 };

blob_t sha256_blob(std::span<const uint8_t> bytes);
blob_t sha1_blob(std::span<const uint8_t> bytes);
blob_t md5_blob(std::span<const uint8_t> bytes);

// A digest of bytes that come in pieces: update() with each, then final() once.
class hash_t {
public:
    explicit hash_t(hash_algorithm_t algorithm);

    void update(std::span<const uint8_t> bytes);
    blob_t final();

private:
    openssl_ptr<EVP_MD_CTX> context_;
};

// Without a block when the file can't be opened or read to its end.
blob_t file_digest(const string_t& path, hash_algorithm_t algorithm);

// Without a block on failure, and for an empty key: a missing secret must prove nothing.
blob_t hmac_sha1(std::span<const uint8_t> key, std::span<const uint8_t> data);

const EVP_MD* openssl_digest(hash_algorithm_t algorithm);

} // namespace base
