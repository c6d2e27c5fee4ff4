#pragma once

#include <cstdint>

#include "base/bytes/blob.h"
#include "base/containers/ref_ptr.h"
#include "base/crypto/openssl.h"

namespace base {

// A private key and a certificate, as a computer shows them in a TLS handshake:
//
//   private_key_t key;
//   certificate_t certificate;
//   if (key.generate_rsa(2048) && certificate.issue_self_signed(key, "Kelvane Client"))
//       store(key.pem_text(), certificate.pem_text());
//
// Both are empty until one of their bool operations succeeds, and again when one has failed. Filled, they are
// only read, and are shared as ref_ptr.

class private_key_t : public ref_object_t {
public:
    bool generate_rsa(uint32_t bits);
    bool generate_ec(int curve); // by its OpenSSL number, such as NID_X9_62_prime256v1

    // Unencrypted PEM; a text that needs a passphrase is refused. Whoever gets the text wipes it.
    bool load_pem(char_view_t text);
    string_t pem_text() const;

    bool is_set() const { return key_ != nullptr; }
    EVP_PKEY* get() const { return key_.get(); }

private:
    openssl_ptr<EVP_PKEY> key_;
};

class certificate_t : public ref_object_t {
public:
    certificate_t() = default;
    explicit certificate_t(openssl_ptr<X509> certificate) : certificate_(std::move(certificate)) {}

    // For the key's owner, under one name as subject and issuer: valid from now for 50 years of 365 days,
    // number 1, without extensions, signed with SHA-256.
    bool issue_self_signed(const private_key_t& key, const string_t& common_name);

    bool load_pem(char_view_t text);
    string_t pem_text() const;

    // SHA-1 of the DER form, 20 bytes, by which peers know each other. Without a block when there is none.
    blob_t fingerprint() const;

    // On one line, as "/C=DE/CN=name".
    string_t subject_text() const;
    string_t issuer_text() const;

    bool is_set() const { return certificate_ != nullptr; }
    X509* get() const { return certificate_.get(); }

private:
    openssl_ptr<X509> certificate_;
};

} // namespace base
