/*
 * Checks which text make_context() raises for credentials with one thing wrong, and what a
 * handshake settles on when they are good. The tests take good credentials from a test_identity_t,
 * change something and make contexts from them. Where a connection is needed, client and server
 * run on one thread over a BIO pair in memory, so no socket is involved.
 */
#include "net/tls_credentials.h"

#include <gtest/gtest.h>
#include <openssl/bio.h>
#include <openssl/ssl.h>

#include "base/errors/exception.h"
#include "net/test_identity.h"

namespace vorlix {
namespace {

void shake_hands(SSL* client, SSL* server) {
    BIO* near = nullptr;
    BIO* far = nullptr;
    ASSERT_EQ(BIO_new_bio_pair(&near, 0, &far, 0), 1);
    // One BIO both reads and writes here, and SSL_set_bio() then takes over a single reference, so
    // nothing is left to free.
    SSL_set_bio(client, near, near);
    SSL_set_bio(server, far, far);
    SSL_set_connect_state(client);
    SSL_set_accept_state(server);
    // Neither side can wait for the other, so they take turns, one flight each: client, server,
    // client, server. The client's next call reads the last flight and has to finish.
    for (int flight = 0; flight < 4; ++flight)
        SSL_do_handshake(flight % 2 ? server : client);
    EXPECT_EQ(SSL_do_handshake(client), 1);
}

TEST(tls_credentials, name_the_first_thing_that_is_wrong) {
    const test_identity_t identity;
    const struct {
        void (*spoil)(tls_credentials_t&);
        const char* text;
    } cases[] = {
        {[](auto& c) { c.private_key = nullptr; }, "No credentials were given."},
        {[](auto& c) { c.certificate = nullptr; }, "No credentials were given."},
        {[](auto& c) {
             // Both are empty here, so the text also tells that the key is checked before the
             // certificate.
             c.private_key = make_ref<private_key_t>();
             c.certificate = make_ref<certificate_t>();
         },
         "Invalid private key."},
        {[](auto& c) { c.certificate = make_ref<certificate_t>(); }, "Invalid certificate."},
        {[](auto& c) { c.certificate = test_identity_t().certificate; }, "Invalid certificate."},
        {[](auto& c) { c.dh_group = "modp_2"; }, "Invalid DH params."},
        {[](auto& c) { c.trusted.push_back(make_ref<certificate_t>()); }, "Invalid trusted certificate."},
        {[](auto& c) { c.cipher_list = "GOOD_ONES"; }, "Invalid cipher list."},
    };
    for (const auto& c : cases) {
        const auto credentials = identity.credentials();
        // Raises, and so fails the test, if the credentials weren't good before they are spoiled.
        credentials->make_context();
        c.spoil(*credentials);
        try {
            credentials->make_context();
            ADD_FAILURE() << "should have been: " << c.text;
        } catch (const invalid_state_exception_t& error) {
            EXPECT_EQ(error.message(), c.text);
        }
    }
}

TEST(tls_credentials, choose_protocols_and_ciphers) {
    const auto credentials = test_identity_t(2048).credentials();
    credentials->alpn = "a,,bc";
    credentials->cipher_list = "ECDHE-RSA-AES128-GCM-SHA256"; // not what they would choose
    const ssl_ctx_handle_t server_context = credentials->make_context();
    // The server's context keeps the list it was made with. This one only reaches the client, so
    // the server's single cipher decides.
    credentials->cipher_list = "DEFAULT";

    std::string offered;
    const auto note =
        [](SSL*, const uint8_t** chosen, uint8_t* length, const uint8_t* names, uint32_t size, void* to) {
            // Each name comes behind a byte with its length, so "a,,bc" arrives as 1, a, 2, b, c,
            // without the empty one.
            static_cast<std::string*>(to)->assign(names, names + size);
            *chosen = names + 1;
            *length = names[0];
            return SSL_TLSEXT_ERR_OK;
        };
    SSL_CTX_set_alpn_select_cb(server_context.get(), note, &offered);
    const ssl_handle_t client(credentials->make_context()), server(server_context);
    shake_hands(client.get(), server.get());
    EXPECT_EQ(offered, "\1a\2bc");
    EXPECT_STREQ(SSL_get_cipher_name(client.get()), "ECDHE-RSA-AES128-GCM-SHA256");
}

TEST(tls_credentials, shake_hands_with_themselves) {
    EXPECT_TRUE(test_identity_t().credentials()->warm_up());
}

TEST(tls_credentials, agree_on_a_key_in_their_group) {
    const auto credentials = test_identity_t(2048).credentials();
    if (!SSL_CTX_set_cipher_list(credentials->make_context().get(), "DHE"))
        GTEST_SKIP() << "this system's OpenSSL has no such ciphers";
    credentials->cipher_list = "DHE";
    credentials->dh_group = "modp_2048";
    const ssl_handle_t client(credentials->make_context()), server(credentials->make_context());
    shake_hands(client.get(), server.get());
    EXPECT_TRUE(char_view_t(SSL_get_cipher_name(client.get())).starts_with("DHE-"));
}

} // namespace
} // namespace vorlix
