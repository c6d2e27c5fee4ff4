#include "base/crypto/cipher.h"

#include <gtest/gtest.h>
#include <openssl/err.h>

#include <algorithm>
#include <string>

#include "base/crypto/secrets.h"
#include "base/files/test_support.h"

namespace base {
namespace {

TEST(cipher, gives_back_what_it_encrypted_under_a_password) {
    const cipher_t cipher;
    const blob_t iv = random_blob(16);
    for (const uint32_t size : {0, 1, 15, 16, 17, 70000}) {
        const blob_t plaintext = random_blob(size);
        blob_t ciphertext, decrypted;
        ASSERT_TRUE(cipher.encrypt_password("password", iv, plaintext, ciphertext));
        EXPECT_EQ(ciphertext.size(), size / 16 * 16 + 16);
        ASSERT_TRUE(cipher.decrypt_password("password", iv, ciphertext, decrypted));
        EXPECT_EQ(decrypted, plaintext);
    }
}

TEST(cipher, tells_only_the_log_why_it_failed) {
    const scratch_dir_t folder;
    const string_t log = folder / "log";
    log_set_file_path(log);
    const blob_t key(bytes_of("0123456789abcdef"));
    const blob_t iv(bytes_of("fedcba9876543210"));
    const blob_t before(bytes_of("before"));
    blob_t out = before;
    const cipher_t cipher;
    blob_t ciphertext;
    ASSERT_TRUE(cipher.encrypt_password("right", iv, bytes_of("some plaintext"), ciphertext));

    EXPECT_FALSE(cipher.decrypt_password("wrong", iv, ciphertext, out));
    EXPECT_FALSE(cipher.decrypt_password("right", iv, ciphertext.slice(0, 15), out));
    EXPECT_FALSE(cipher.decrypt_password("right", iv, {}, out));
    EXPECT_FALSE(cipher.encrypt(key.slice(0, 15), iv, before, out));
    EXPECT_FALSE(cipher.encrypt(key, iv.slice(0, 15), before, out));
    for (const uint32_t kind : {1, 11, 12, 36, 39, 40}) // RC4, GCM, CCM, with HMAC, and no kind at all
        EXPECT_FALSE(cipher_t(kind).encrypt(key, iv, before, out)) << kind;
    EXPECT_EQ(out, before);
    EXPECT_EQ(ERR_peek_error(), 0u);

    const std::string records = read_file(log);
    EXPECT_EQ(std::ranges::count(records, '\n'), 11) << records;
    EXPECT_EQ(records.find("0123456789abcdef"), std::string::npos);
}

} // namespace
} // namespace base
