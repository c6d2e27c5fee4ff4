// What is computed here must be what every other program computes: the published test vectors.

#include <gtest/gtest.h>

#include <string>

#include "base/bytes/encodings.h"
#include "base/crypto/digest.h"
#include "base/crypto/secrets.h"
#include "base/files/test_support.h"

namespace base {
namespace {

// FIPS 180-4 and RFC 1321, and the digests of a million times "a".
const struct {
    // Selects the digest for hash_t and file_digest(), which are tested for every row.
    hash_algorithm_t algorithm;
    blob_t (*at_once)(std::span<const uint8_t>); // null where nobody needs it
    // The expected digests in hex: of no bytes, of "abc" and of the million.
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
     nullptr,
     "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce"
     "47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a538327af927da3e",
     "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
     "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f",
     "e718483d0ce769644e2e42c7bc15b4638e1f98b13b2044285632a803afa973eb"
     "de0ff244877ea60a4cb0432ce577c31beb009c5c2c49aa2e4eadb217ad8cc09b"},
};

// Takes each algorithm through the three ways to a digest, which must agree with the same
// published values.
TEST(digest, holds_the_published_vectors_at_once_in_pieces_and_of_a_file) {
    const scratch_dir_t folder;
    const string_t path = folder / "file";
    for (const auto& d : digests) {
        // Names the row in a failure message by its digest of "abc".
        SCOPED_TRACE(d.abc);
        if (d.at_once) {
            EXPECT_EQ(d.at_once({}), blob_from_hex(d.nothing));
            EXPECT_EQ(d.at_once(bytes_of("abc")), blob_from_hex(d.abc));
        }

        // A digest without any update() is that of no bytes.
        EXPECT_EQ(hash_t(d.algorithm).final(), blob_from_hex(d.nothing));
        hash_t hash(d.algorithm);
        hash.update(bytes_of("a"));
        // An empty piece between two others must change nothing.
        hash.update({});
        hash.update(bytes_of("bc"));
        EXPECT_EQ(hash.final(), blob_from_hex(d.abc));

        // The first read already brings 0 bytes, which is the end of the file and not a failure.
        write_file(path, "");
        EXPECT_EQ(file_digest(path, d.algorithm), blob_from_hex(d.nothing));
        // Longer than one chunk of file_digest(): 30 full chunks of 32768 bytes and a last one of
        // 16960.
        write_file(path, std::string(1000000, 'a'));
        EXPECT_EQ(file_digest(path, d.algorithm), blob_from_hex(d.million));
    }
}

TEST(hmac_sha1, holds_the_published_vectors) { // RFC 2202
    EXPECT_EQ(hmac_sha1(blob_from_hex("0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b"), bytes_of("Hi There")),
              blob_from_hex("b617318655057264e28bc0b6fb378c8ef146be00"));
    // 80 bytes exceed the 64-byte block of SHA-1, so HMAC replaces the key by its digest first.
    EXPECT_EQ(hmac_sha1(bytes_of(std::string(80, '\xAA')),
                        bytes_of("Test Using Larger Than Block-Size Key - Hash Key First")),
              blob_from_hex("aa4ae5e15272d00e95705637ce8a3b55ed402112"));
    // HMAC itself would accept an empty key; the refusal is a rule of hmac_sha1().
    EXPECT_FALSE(hmac_sha1(bytes_of(""), bytes_of("Hi There")).is_set());
}

TEST(pbkdf2, holds_the_published_vectors) { // RFC 6070, RFC 7914
    const char* password = "passwordPASSWORDpassword";
    const auto salt = bytes_of("saltSALTsaltSALTsaltSALTsaltSALTsalt");
    // 25 bytes are more than one SHA-1 digest of 20, so the key takes a second block, cut to 5
    // bytes.
    EXPECT_EQ(pbkdf2(hash_algorithm_t::sha1, password, salt, 4096, 25),
              blob_from_hex("3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038"));
    // A single iteration, and a key of exactly two SHA-256 digests.
    EXPECT_EQ(pbkdf2(hash_algorithm_t::sha256, "passwd", bytes_of("salt"), 1, 64),
              blob_from_hex("55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
                            "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783"));
    // The same password and salt as for SHA-1, with a key of exactly one SHA-512 digest.
    EXPECT_EQ(pbkdf2(hash_algorithm_t::sha512, password, salt, 4096, 64),
              blob_from_hex("8c0511f4c6e597c6ac6315d8f0362e225f3c501495ba23b868c005174dc4ee71"
                            "115b59f9e60cd9532fa33e0f75aefe30225c583a186cd82bd4daea9724a3d3b8"));
}

// What is stored and what peers send depends on these two (values by Python's hmac and hashlib).
TEST(secrets, are_derived_as_stored_values_and_peers_expect) {
    // The ä is two bytes in UTF-8, so 9 bytes go into the derivation. A password in another
    // encoding would give another key.
    EXPECT_EQ(pbkdf2_sha256("pässword", 16), blob_from_hex("39afcc9fc8cd9f7769cf434e0b31646d"));
    // SHA-256 over 26 bytes: 9 of the password, the zero byte and 16 of the salt. The salt itself
    // starts with a zero byte, which is hashed like the others.
    EXPECT_EQ(password_digest("pässword", blob_from_hex("009e604a6e419cd6a010ed980eea3d8a")),
              blob_from_hex("1ce0ec22165ea55d6cd629c708ece99a249791c6da3839089bff76c2016d5df6"));
}

} // namespace
} // namespace base
