#pragma once

#include <vector>

#include "base/containers/ref_ptr.h"
#include "base/crypto/certificate.h"
#include "base/crypto/tls.h"
#include "base/names.h"
#include "base/text/string.h"

namespace vorlix {

// What one side shows and accepts in TLS handshakes. Both sides must show a certificate.
//
//   const auto credentials = make_ref<tls_credentials_t>();
//   credentials->private_key = key;
//   credentials->certificate = certificate;
//
// Once streams use it, it is only read.
struct tls_credentials_t : ref_object_t {
    ref_ptr<private_key_t> private_key;
    ref_ptr<certificate_t> certificate;
    std::vector<ref_ptr<certificate_t>> trusted; // those that may sign the other side's
    // Whoever accepts these must compare the fingerprint. So their dates don't matter, since clocks differ.
    bool accept_self_signed = false;

    string_t dh_group;    // for the ciphers that need one, by its OpenSSL name, such as "modp_2048"
    string_t cipher_list; // as OpenSSL writes it; empty for its own choice
    string_t alpn;        // protocol names for the server to choose from, separated by ","

    // Raises invalid_state_exception_t with the first thing that is wrong.
    ssl_ctx_handle_t make_context() const;

    // Shakes hands with itself. OpenSSL gets ready with the first handshake; where there is no memory for
    // that, no later one succeeds either, whatever there is by then.
    bool warm_up() const;
};

} // namespace vorlix
