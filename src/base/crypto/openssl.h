#pragma once

#include <openssl/types.h>

#include <cstddef>
#include <memory>

#include "base/text/string.h"

namespace base {

// Owners of OpenSSL's objects. What needs no more than one call of the library is called directly, on get().
struct openssl_free_t {
    void operator()(BIO* object) const;
    void operator()(EVP_CIPHER_CTX* object) const;
    void operator()(EVP_MD_CTX* object) const;
    void operator()(EVP_PKEY* object) const;
    void operator()(EVP_PKEY_CTX* object) const;
    void operator()(SSL* object) const;
    void operator()(SSL_CTX* object) const;
    void operator()(X509* object) const;
};
template <class T>
using openssl_ptr = std::unique_ptr<T, openssl_free_t>;

using bio_handle_t = openssl_ptr<BIO>;

// What OpenSSL reports while this object lives. Declare it before the calls: in the end the thread's error
// queue is as it was, where a forgotten entry would pass for a failure of the next TLS call.
class openssl_errors_t {
public:
    openssl_errors_t();
    ~openssl_errors_t();
    openssl_errors_t(const openssl_errors_t&) = delete;
    openssl_errors_t& operator=(const openssl_errors_t&) = delete;

    string_t text() const; // the last one: its code and where it comes from, never any data
    [[noreturn]] void raise(const char* what) const; // "what failed: text"
};

// OpenSSL counts in int, and takes a negative number for something else: raises where n is too large.
int openssl_int(size_t n);

} // namespace base
