#pragma once

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/obj_mac.h>
#include <openssl/x509.h>

#include <string>

#include "net/tls_credentials.h"

namespace vorlix {

// A key with its certificate, signed by itself or by an authority, for tests of TLS.
struct test_identity_t {
    explicit test_identity_t(const test_identity_t* authority = nullptr, long valid_s = 3600,
                             long begin_s = 0) { // both from now
        EXPECT_TRUE(key->generate_ec(NID_X9_62_prime256v1));
        sign(authority ? *authority : *this, authority ? "Computer" : "Authority", valid_s, begin_s);
    }
    explicit test_identity_t(uint32_t rsa_bits) {
        EXPECT_TRUE(key->generate_rsa(rsa_bits));
        sign(*this, "RSA", 3600, 0);
    }

    std::string pem_text() const {
        return std::string(key->pem_text().view()) + std::string(certificate->pem_text().view());
    }
    ref_ptr<tls_credentials_t> credentials() const { // for connections to other computers
        auto made = make_ref<tls_credentials_t>();
        made->private_key = key;
        made->certificate = certificate;
        made->accept_self_signed = true;
        return made;
    }

    const ref_ptr<private_key_t> key = make_ref<private_key_t>();
    const ref_ptr<certificate_t> certificate = make_ref<certificate_t>();

private:
    void sign(const test_identity_t& signer, const char* name, long valid_s, long begin_s) const {
        EXPECT_TRUE(certificate->issue_self_signed(*key, name));
        X509* const own = certificate->get();
        X509_set_issuer_name(own, X509_get_subject_name(signer.certificate->get()));
        X509_gmtime_adj(X509_getm_notBefore(own), begin_s);
        X509_gmtime_adj(X509_getm_notAfter(own), valid_s);
        EXPECT_GT(X509_sign(own, signer.key->get(), EVP_sha256()), 0);
    }
};

} // namespace vorlix
