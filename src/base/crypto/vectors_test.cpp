// What is computed here must be what every other program computes: the published test vectors.

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "base/bytes/encodings.h"
#include "base/crypto/cipher.h"
#include "base/crypto/digest.h"
#include "base/crypto/secrets.h"
#include "base/files/test_support.h"

namespace base {
namespace {

// FIPS 180-4 and RFC 1321, and the digests of a million times "a".
const struct {
    hash_algorithm_t algorithm;
    blob_t (*at_once)(std::span<const uint8_t>);
    const char *nothing, *abc, *million;
} digests[] = {
    {hash_algorithm_t::sha256,
     sha256_blob,
     "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
     "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
     "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
    {hash_algorithm_t::sha1,
     sha1_blob,
     "da39a3ee5e6b4b0d3255bfef95601890afd80709",
     "a9993e364706816aba3e25717850c26c9cd0d89d",
     "34aa973cd4c4daa4f61eeb2bdbad27316534016f"},
    {hash_algorithm_t::md5,
     md5_blob,
     "d41d8cd98f00b204e9800998ecf8427e",
     "900150983cd24fb0d6963f7d28e17f72",
     "7707d6ae4e027c70eea2a935c2296f21"},
    {hash_algorithm_t::sha512,
     sha512_blob,
     "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce"
     "47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a538327af927da3e",
     "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
     "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f",
     "e718483d0ce769644e2e42c7bc15b4638e1f98b13b2044285632a803afa973eb"
     "de0ff244877ea60a4cb0432ce577c31beb009c5c2c49aa2e4eadb217ad8cc09b"},
};

TEST(digest, holds_the_published_vectors_at_once_in_pieces_and_of_a_file) {
    const scratch_dir_t folder;
    const string_t path = folder / "file";
    for (const auto& d : digests) {
        SCOPED_TRACE(d.abc);
        EXPECT_EQ(d.at_once({}), blob_from_hex(d.nothing));
        EXPECT_EQ(d.at_once(bytes_of("abc")), blob_from_hex(d.abc));

        hash_t hash(d.algorithm);
        EXPECT_EQ(hash.size(), blob_from_hex(d.abc).size());
        EXPECT_EQ(hash.final(), blob_from_hex(d.nothing));
        hash.reset();
        hash.update(bytes_of("a"));
        hash.update({});
        hash.update(bytes_of("bc"));
        EXPECT_EQ(hash.final(), blob_from_hex(d.abc));

        write_file(path, "");
        EXPECT_EQ(file_digest(path, d.algorithm), blob_from_hex(d.nothing));
        write_file(path, std::string(1000000, 'a'));
        EXPECT_EQ(file_digest(path, d.algorithm), blob_from_hex(d.million));
    }
}

TEST(hmac_sha1, holds_the_published_vectors) { // RFC 2202
    EXPECT_EQ(hmac_sha1(blob_from_hex("0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b"), bytes_of("Hi There")),
              blob_from_hex("b617318655057264e28bc0b6fb378c8ef146be00"));
    EXPECT_EQ(hmac_sha1(bytes_of(std::string(80, '\xAA')),
                        bytes_of("Test Using Larger Than Block-Size Key - Hash Key First")),
              blob_from_hex("aa4ae5e15272d00e95705637ce8a3b55ed402112"));
    EXPECT_FALSE(hmac_sha1(bytes_of(""), bytes_of("Hi There")).is_set());
}

TEST(pbkdf2, holds_the_published_vectors) { // RFC 6070, RFC 7914
    const char* password = "passwordPASSWORDpassword";
    const auto salt = bytes_of("saltSALTsaltSALTsaltSALTsaltSALTsalt");
    EXPECT_EQ(pbkdf2(hash_algorithm_t::sha1, password, salt, 4096, 25),
              blob_from_hex("3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038"));
    EXPECT_EQ(pbkdf2(hash_algorithm_t::sha256, "passwd", bytes_of("salt"), 1, 64),
              blob_from_hex("55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
                            "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783"));
    EXPECT_EQ(pbkdf2(hash_algorithm_t::sha512, password, salt, 4096, 64),
              blob_from_hex("8c0511f4c6e597c6ac6315d8f0362e225f3c501495ba23b868c005174dc4ee71"
                            "115b59f9e60cd9532fa33e0f75aefe30225c583a186cd82bd4daea9724a3d3b8"));
}

// What is stored and what peers send depends on these two (values by Python's hmac and hashlib).
TEST(secrets, are_derived_as_stored_values_and_peers_expect) {
    EXPECT_EQ(pbkdf2_sha256("pässword", 16), blob_from_hex("39afcc9fc8cd9f7769cf434e0b31646d"));
    EXPECT_EQ(password_digest("pässword", blob_from_hex("000102030405060708090a0b0c0d0e0f")),
              blob_from_hex("1ce0ec22165ea55d6cd629c708ece99a249791c6da3839089bff76c2016d5df6"));
}

// NIST SP 800-38A, for the wrapped keys RFC 3394, for XTS IEEE 1619.
TEST(cipher, holds_the_published_vectors_both_ways) {
    const char* key_128 = "2b7e151628aed2a6abf7158809cf4f3c";
    const char* key_192 = "8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b";
    const char* key_256 = "603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4";
    const char* iv = "000102030405060708090a0b0c0d0e0f";
    const char* counter = "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff";
    const char* text = "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51";
    const char* short_text = "6bc1bee22e409f96e93d7e117393172aae2d";
    const char* wrapping_iv = "a6a6a6a6a6a6a6a6";
    const char* wrapped = "00112233445566778899aabbccddeeff";
    const struct {
        uint32_t kind;
        const char *key, *iv, *plaintext, *ciphertext;
    } vectors[] = {
        {0, "", "", "6bc1", "6bc1"},
        {4, key_128, "", text, "3ad77bb40d7a3660a89ecaf32466ef97f5d3d58503b9699de785895a96fdbaaf"},
        {5, key_128, iv, text, "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"},
        {6, key_128, iv, "6bc1", "68b3"},
        {7, key_128, iv, short_text, "3b79424c9c0dd436bace9e0ed4586a4f32b9"},
        {8, key_128, iv, text, "3b3fd92eb72dad20333449f8e83cfb4ac8a64537a0b3a93fcde3cdad9f1ce58b"},
        {9, key_128, iv, text, "3b3fd92eb72dad20333449f8e83cfb4a7789508d16918f03f53c52dac54ed825"},
        {10, key_128, counter, text, "874d6191b620e3261bef6864990db6ce9806f66b7970fdff8617187bb9fffdff"},
        {13,
         "1111111111111111111111111111111122222222222222222222222222222222",
         "33333333330000000000000000000000",
         "4444444444444444444444444444444444444444444444444444444444444444",
         "c454185e6a16936e39334038acef838bfb186fff7480adc4289382ecd6d394f0"},
        {14, iv, wrapping_iv, wrapped, "1fa68b0a8112b447aef34bd8fb5a7b829d3e862371d2cfe5"},
        {15, key_192, "", text, "bd334f1d6e45f25ff712a214571fa5cc974104846d0ad3ad7734ecb3ecee4eef"},
        {16, key_192, iv, text, "4f021db243bc633d7178183a9fa071e8b4d9ada9ad7dedf4e5e738763f69145a"},
        {17, key_192, iv, "6bc1", "9359"},
        {18, key_192, iv, short_text, "cda2521ef0a905ca44cd057cbf0d47a0678a"},
        {19, key_192, iv, text, "cdc80d6fddf18cab34c25909c99a417467ce7f7f81173621961a2b70171d3d7a"},
        {20, key_192, iv, text, "cdc80d6fddf18cab34c25909c99a4174fcc28b8d4c63837c09e81700c1100401"},
        {21, key_192, counter, text, "1abc932417521ca24f2b0459fe7e6e0b090339ec0aa6faefd5ccc2c6f4ce8e94"},
        {24,
         "000102030405060708090a0b0c0d0e0f1011121314151617",
         wrapping_iv,
         wrapped,
         "96778b25ae6ca435f92b5b97c050aed2468ab8a17ad84e5d"},
        {25, key_256, "", text, "f3eed1bdb5d2a03c064b5a7e3db181f8591ccb10d410ed26dc5ba74a31362870"},
        {26, key_256, iv, text, "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"},
        {27, key_256, iv, "6bc1", "9029"},
        {28, key_256, iv, short_text, "dc1f1a8520a64db55fcc8ac554844e889700"},
        {29, key_256, iv, text, "dc7e84bfda79164b7ecd8486985d386039ffed143b28b1c832113c6331e5407b"},
        {30, key_256, iv, text, "dc7e84bfda79164b7ecd8486985d38604febdc6740d20b3ac88f6ad82a4fb08d"},
        {31, key_256, counter, text, "601ec313775789a5b7a7f504bbf3d228f443e3ca4d62b59aca84e990cacaf5c5"},
        {34,
         "2718281828459045235360287471352662497757247093699959574966967627"
         "3141592653589793238462643383279502884197169399375105820974944592",
         "ff000000000000000000000000000000",
         "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f",
         "1c3b3a102f770386e4836c99e370cf9bea00803f5e482357a4ae12d414a3e63b"},
        {35,
         "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f",
         wrapping_iv,
         wrapped,
         "64e8c3f9ce0f5ba263e9777905818a2a93c8191e7d6e8ae7"},
    };
    const std::set<uint32_t> padded = {4, 5, 15, 16, 25, 26}; // ECB and CBC
    for (const auto& v : vectors) {
        SCOPED_TRACE(v.kind);
        const cipher_t cipher(v.kind);
        blob_t ciphertext, plaintext;
        ASSERT_TRUE(cipher.encrypt(
            blob_from_hex(v.key), blob_from_hex(v.iv), blob_from_hex(v.plaintext), ciphertext));
        EXPECT_EQ(ciphertext.size(), blob_from_hex(v.ciphertext).size() + (padded.contains(v.kind) ? 16 : 0));
        EXPECT_EQ(ciphertext.slice(0, blob_from_hex(v.ciphertext).size()), blob_from_hex(v.ciphertext));
        ASSERT_TRUE(cipher.decrypt(blob_from_hex(v.key), blob_from_hex(v.iv), ciphertext, plaintext));
        EXPECT_EQ(plaintext, blob_from_hex(v.plaintext));
    }
}

} // namespace
} // namespace base
