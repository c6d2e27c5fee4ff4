#pragma once

#include "base/containers/ref_ptr.h"
#include "base/crypto/certificate.h"
#include "base/crypto/openssl.h"

namespace base {

// What TLS connections are made from: the one place that says which versions we speak, as client and as
// server. It is empty when OpenSSL refuses it.
class ssl_ctx_handle_t : public openssl_ptr<SSL_CTX> {
public:
    ssl_ctx_handle_t();
};

// One end of a TLS connection.
class ssl_handle_t : public openssl_ptr<SSL> {
public:
    ssl_handle_t() = default;
    explicit ssl_handle_t(const ssl_ctx_handle_t& context);

    ref_ptr<certificate_t> peer_certificate() const; // an empty certificate when the peer showed none
};

} // namespace base
