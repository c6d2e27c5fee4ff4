/*
 * Creates TLS contexts fixed to version 1.2, and the sessions made from them.
 */
#include "base/crypto/tls.h"

#include <openssl/ssl.h>

namespace base {

ssl_ctx_handle_t::ssl_ctx_handle_t() {
    const openssl_errors_t errors;
    reset(SSL_CTX_new(TLS_method()));
    if (*this && !(SSL_CTX_set_min_proto_version(get(), TLS1_2_VERSION) &&
                   SSL_CTX_set_max_proto_version(get(), TLS1_2_VERSION)))
        reset();
}

ssl_handle_t::ssl_handle_t(const ssl_ctx_handle_t& context) : openssl_ptr<SSL>(SSL_new(context.get())) {}

ref_ptr<certificate_t> ssl_handle_t::peer_certificate() const {
    // The session gives out a reference of its own, which the certificate releases, so the
    // certificate may outlive the session.
    return make_ref<certificate_t>(openssl_ptr<X509>(SSL_get1_peer_certificate(get())));
}

} // namespace base
