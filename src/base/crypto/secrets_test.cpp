/*
 * Checks that secrets are equal only when they are the same and not empty, and that a broken
 * random generator raises an exception.
 */
#include "base/crypto/secrets.h"

#include <gtest/gtest.h>
#include <openssl/err.h>
#include <openssl/provider.h>

#include "base/errors/exception.h"

namespace base {
namespace {

TEST(secrets, are_equal_only_when_every_byte_is) {
    const struct {
        const char *a, *b;
        bool are_equal;
    } cases[] = {
        {"secret", "secret", true},
        {"secret", "Secret", false},
        {"secret", "secreT", false},
        {"secret", "secret!", false},
        {"secret", "", false},
        {"", "", false}, // no secret lets nobody in
    };
    for (const auto& c : cases)
        EXPECT_EQ(secrets_equal(bytes_of(c.a), bytes_of(c.b)), c.are_equal) << c.a << " and " << c.b;
}

TEST(random_blob, raises_when_the_generator_fails) {
    EXPECT_EQ(random_blob(16).size(), 16u);
    EXPECT_FALSE(random_blob(16) == random_blob(16));

    OSSL_LIB_CTX* without_generator = OSSL_LIB_CTX_new();
    // This provider offers no algorithms, so a library context with nothing else loaded has no
    // random generator.
    OSSL_PROVIDER* provider = OSSL_PROVIDER_load(without_generator, "null");
    OSSL_LIB_CTX* usual = OSSL_LIB_CTX_set0_default(without_generator); // for this thread
    EXPECT_THROW(random_blob(16), exception_t);
    EXPECT_EQ(ERR_peek_error(), 0u);
    // The usual context returns before the other one is freed, or the thread would keep a dangling
    // default. The checks above are EXPECT, which lets a failed test get here too.
    OSSL_LIB_CTX_set0_default(usual);
    OSSL_PROVIDER_unload(provider);
    OSSL_LIB_CTX_free(without_generator);
}

} // namespace
} // namespace base
