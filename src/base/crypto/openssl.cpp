/*
 * Frees OpenSSL's objects, each type by its own function, and turns the library's error queue into
 * text and exceptions. An openssl_errors_t marks the queue when it is made and drops what came
 * later when it goes, so such objects can be nested.
 */
#include "base/crypto/openssl.h"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <climits>

#include "base/errors/exception.h"

namespace base {

void openssl_free_t::operator()(BIO* object) const {
    BIO_free(object);
}
void openssl_free_t::operator()(EVP_CIPHER_CTX* object) const {
    EVP_CIPHER_CTX_free(object);
}
void openssl_free_t::operator()(EVP_MD_CTX* object) const {
    EVP_MD_CTX_free(object);
}
void openssl_free_t::operator()(EVP_PKEY* object) const {
    EVP_PKEY_free(object);
}
void openssl_free_t::operator()(EVP_PKEY_CTX* object) const {
    EVP_PKEY_CTX_free(object);
}
void openssl_free_t::operator()(SSL* object) const {
    SSL_free(object);
}
void openssl_free_t::operator()(SSL_CTX* object) const {
    SSL_CTX_free(object);
}
void openssl_free_t::operator()(X509* object) const {
    X509_free(object);
}

openssl_errors_t::openssl_errors_t() {
    ERR_set_mark();
}

openssl_errors_t::~openssl_errors_t() {
    ERR_pop_to_mark();
}

string_t openssl_errors_t::text() const {
    char text[256];
    // Peeking leaves the entry in place, so text() can be called again; the destructor removes it.
    ERR_error_string_n(ERR_peek_last_error(), text, sizeof(text));
    return text;
}

void openssl_errors_t::raise(const char* what) const {
    // The message is complete before the stack unwinds and the destructor clears the entries it
    // was made from.
    throw exception_t(string_t(what) + " failed: " + text());
}

int openssl_int(size_t n) {
    if (n > INT_MAX)
        throw invalid_argument_exception_t();
    return static_cast<int>(n);
}

} // namespace base
