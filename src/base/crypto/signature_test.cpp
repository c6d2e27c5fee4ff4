/*
 * Checks a fixed signature against the key and text it belongs to, then changes one of the three
 * at a time. Each change must make the verification fail.
 */
#include "base/crypto/signature.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"

namespace base {
namespace {

// Made by "openssl genpkey -algorithm ed25519" and "openssl pkeyutl -sign -rawin".
constexpr char key[] = "-----BEGIN PUBLIC KEY-----\n"
                       "MCowBQYDK2VwAyEA0wTVBx4HL/bSiy8d0NnO5MsQshHUAtAR+FATbwZwMW4=\n"
                       "-----END PUBLIC KEY-----\n";
// A second key, to show that a signature holds for its own signer alone.
constexpr char anothers[] = "-----BEGIN PUBLIC KEY-----\n"
                            "MCowBQYDK2VwAyEATgl/LvTlL7epRjqr7QDl/I7HRz3X5I2DMg7nIC55lww=\n"
                            "-----END PUBLIC KEY-----\n";
constexpr char of_another_kind[] = "-----BEGIN PUBLIC KEY-----\n"
                                   "MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAEVHYS/pzaAZxvvDemkQGjHY/Pin4W\n"
                                   "7AEXxT+4jKf38KqyvUiJ9Y8Lk58VJMPX27IELj3DTDO53V67rdksZC/SUA==\n"
                                   "-----END PUBLIC KEY-----\n";
// In hex, two digits to a byte: 128 digits for the 64 bytes of an Ed25519 signature.
constexpr char signature[] = "5619e37a4b76b48c5d1b5d80ea6bd310df8d107bce3474447aa4d67ed30fedd5"
                             "59b8ff6a15ee55b816d49e623a55df3f5a8140836e5ce15ff7c2ce287114480d";

TEST(signature, proves_who_has_written_a_text) {
    const blob_t good = blob_from_hex(signature);
    EXPECT_TRUE(ed25519_verify(key, bytes_of("kelvane 2 5 ab"), good));
    // One changed character in the text is enough.
    EXPECT_FALSE(ed25519_verify(key, bytes_of("kelvane 2 6 ab"), good));
    // One byte short of a signature, and below it none at all.
    EXPECT_FALSE(ed25519_verify(key, bytes_of("kelvane 2 5 ab"), good.slice(0, 63)));
    EXPECT_FALSE(ed25519_verify(key, bytes_of("kelvane 2 5 ab"), {}));
    // With text and signature right, the key alone decides. The last two aren't PEM, so no key can
    // be read from them.
    for (const char* other : {anothers, of_another_kind, "", "no key"})
        EXPECT_FALSE(ed25519_verify(other, bytes_of("kelvane 2 5 ab"), good)) << other;
}

} // namespace
} // namespace base
