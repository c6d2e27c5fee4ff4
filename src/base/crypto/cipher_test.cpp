/*
 * Checks the cipher against a published vector, in round trips around the block size, and on
 * ciphertexts that can't be decrypted.
 */
#include "base/crypto/cipher.h"

#include <gtest/gtest.h>
#include <openssl/err.h>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "base/errors/log.h"
#include "base/files/test_support.h"

namespace base {
namespace {

TEST(cipher, holds_the_published_vector_both_ways) { // NIST SP 800-38A
    const blob_t key = blob_from_hex("2b7e151628aed2a6abf7158809cf4f3c");
    const blob_t iv = blob_from_hex("000102030405060708090a0b0c0d0e0f");
    const blob_t text = blob_from_hex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51");
    const blob_t ciphertext = aes_encrypt(key, iv, text);
    // The 32 bytes of text end on a block boundary, so the padding fills a whole block: 48 bytes.
    // The published vector has no padding, hence the comparison of the first 32.
    EXPECT_EQ(ciphertext.size(), text.size() + 16);
    EXPECT_EQ(ciphertext.slice(0, text.size()),
              blob_from_hex("7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"));
    EXPECT_EQ(aes_decrypt(key, iv, ciphertext), text);
}

TEST(cipher, gives_back_what_it_encrypted) {
    const blob_t key = random_blob(16), iv = random_blob(16);
    for (const uint32_t size : {0, 1, 15, 16, 17, 70000}) {
        const blob_t plaintext = random_blob(size), ciphertext = aes_encrypt(key, iv, plaintext);
        // Rounds down to whole blocks and adds one: 15 gives 16, while 16 and 17 both give 32.
        EXPECT_EQ(ciphertext.size(), size / 16 * 16 + 16);
        EXPECT_EQ(aes_decrypt(key, iv, ciphertext), plaintext);
    }
}

TEST(cipher, tells_only_the_log_why_it_failed) {
    const scratch_dir_t folder;
    const string_t log = folder / "log";
    log_set_file_path(log);
    const auto key = bytes_of("0123456789abcdef"), iv = bytes_of("fedcba9876543210");
    const blob_t ciphertext = aes_encrypt(key, iv, bytes_of("some plaintext"));
    // Neither 15 bytes nor none make a whole block, so there is no last block whose padding could
    // be checked.
    EXPECT_FALSE(aes_decrypt(key, iv, ciphertext.slice(0, 15)).is_set());
    EXPECT_FALSE(aes_decrypt(key, iv, {}).is_set());
    // The failures above are gone from the thread's queue, because run() restores it before it
    // returns.
    EXPECT_EQ(ERR_peek_error(), 0u);

    const std::string records = read_file(log);
    EXPECT_NE(records.find("can't decrypt: "), std::string::npos);
    EXPECT_EQ(records.find("0123456789abcdef"), std::string::npos);
}

} // namespace
} // namespace base
