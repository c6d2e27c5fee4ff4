#include "net/tls_credentials.h"

#include <openssl/dh.h>
#include <openssl/evp.h>
#include <openssl/ssl.h>
#include <openssl/x509_vfy.h>

#include <string>

#include "base/errors/exception.h"
#include "base/errors/log.h"
#include "base/text/tokenizer.h"

namespace vorlix {

namespace {

// OpenSSL's own default, for keys from 1024 bits. Debian asks for 2048, which would shut out identities that
// are older than that, our own stored one among them. A cipher list can ask for more: "DEFAULT:@SECLEVEL=2".
constexpr int security_level = 1;

int tls_verify_strict(int is_valid, X509_STORE_CTX* chain) {
    X509* const shown = X509_STORE_CTX_get_current_cert(chain);
    if (is_valid || !shown)
        return is_valid;
    X509_up_ref(shown);
    const certificate_t certificate{openssl_ptr<X509>(shown)};
    const int error = X509_STORE_CTX_get_error(chain);
    const log_source_t log("tls verify");
    log_write_l4(
        log, "refuses %S: %s (%i)", certificate.subject_text(), X509_verify_cert_error_string(error), error);
    if (const string_t issuer = certificate.issuer_text(); !issuer.is_empty())
        log_write_l4(log, "its issuer is %S", issuer);
    return is_valid;
}

int tls_verify_accept_self_signed(int is_valid, X509_STORE_CTX* chain) {
    return X509_STORE_CTX_get_error(chain) == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT ||
           tls_verify_strict(is_valid, chain);
}

// Of several authorities with one name, as an old and a new one, that which has signed the certificate. By
// itself OpenSSL takes the first one.
int find_issuer(X509** issuer, X509_STORE_CTX* chain, X509* signed_one) {
    const openssl_errors_t errors;
    STACK_OF(X509)* const named = X509_STORE_CTX_get1_certs(chain, X509_get_issuer_name(signed_one));
    X509* found = nullptr;
    for (int i = 0; i < sk_X509_num(named); ++i) {
        X509* const authority = sk_X509_value(named, i);
        const bool is_current =
            X509_cmp_timeframe(nullptr, X509_get0_notBefore(authority), X509_get0_notAfter(authority)) == 0;
        if ((!found || is_current) && X509_verify(signed_one, X509_get0_pubkey(authority)) > 0)
            found = authority;
    }
    *issuer = found;
    const int result = found ? X509_up_ref(found) : 0;
    sk_X509_pop_free(named, X509_free);
    return result;
}

bool set_dh_group(SSL_CTX* context, const string_t& name) {
    const openssl_ptr<EVP_PKEY_CTX> generator(EVP_PKEY_CTX_new_from_name(nullptr, "DH", nullptr));
    EVP_PKEY* group = nullptr;
    if (EVP_PKEY_paramgen_init(generator.get()) <= 0 ||
        EVP_PKEY_CTX_set_group_name(generator.get(), name.c_str()) <= 0 ||
        EVP_PKEY_paramgen(generator.get(), &group) <= 0)
        return false;
    if (SSL_CTX_set0_tmp_dh_pkey(context, group)) // and owns it now
        return true;
    EVP_PKEY_free(group);
    return false;
}

// Each name behind a byte with its length.
bool set_alpn(SSL_CTX* context, const string_t& names) {
    std::string list;
    for (tokenizer_t name(names, ",", true); name.has_token(); name.next()) {
        const string_t token = name.token();
        if (token.length() > UINT8_MAX)
            log_write_l1(log_source_t("tls"), "the protocol's name is too long: %S", token);
        list += static_cast<char>(token.length());
        list += token.view();
    }
    // Which gives 0 for success.
    return SSL_CTX_set_alpn_protos(context, bytes_of(list).data(), static_cast<uint32_t>(list.size())) == 0;
}

void require(bool is_done, const char* otherwise) {
    if (!is_done)
        throw invalid_state_exception_t(otherwise);
}

} // namespace

ssl_ctx_handle_t tls_credentials_t::make_context() const {
    const openssl_errors_t errors;
    ssl_ctx_handle_t context;
    SSL_CTX* const raw = context.get();
    if (!raw)
        throw invalid_argument_exception_t("ctx");
    SSL_CTX_set_security_level(raw, security_level);

    require(private_key && certificate, "No credentials were given.");
    require(SSL_CTX_use_PrivateKey(raw, private_key->get()), "Invalid private key.");
    require(SSL_CTX_use_certificate(raw, certificate->get()) && SSL_CTX_check_private_key(raw),
            "Invalid certificate.");
    require(dh_group.is_empty() || set_dh_group(raw, dh_group), "Invalid DH params.");
    X509_STORE_set_get_issuer(SSL_CTX_get_cert_store(raw), find_issuer);
    for (const auto& authority : trusted)
        require(X509_STORE_add_cert(SSL_CTX_get_cert_store(raw), authority->get()),
                "Invalid trusted certificate.");
    require(cipher_list.is_empty() || SSL_CTX_set_cipher_list(raw, cipher_list.c_str()),
            "Invalid cipher list.");
    SSL_CTX_set_verify(raw,
                       SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                       accept_self_signed ? tls_verify_accept_self_signed : tls_verify_strict);
    if (accept_self_signed)
        X509_VERIFY_PARAM_set_flags(SSL_CTX_get0_param(raw), X509_V_FLAG_NO_CHECK_TIME);
    require(alpn.is_empty() || set_alpn(raw, alpn), "Could not set ALPN protocols.");
    return context;
}

bool tls_credentials_t::warm_up() const {
    const openssl_errors_t errors;
    const ssl_ctx_handle_t context = make_context();
    const ssl_handle_t client(context), server(context);
    BIO *near = nullptr, *far = nullptr;
    if (!client || !server || !BIO_new_bio_pair(&near, 0, &far, 0))
        return false;
    SSL_set_bio(client.get(), near, near);
    SSL_set_bio(server.get(), far, far);
    SSL_set_connect_state(client.get());
    SSL_set_accept_state(server.get());
    constexpr int most_steps = 5; // each way
    for (int i = 0; i < most_steps; ++i) {
        SSL_do_handshake(client.get());
        SSL_do_handshake(server.get());
    }
    return SSL_is_init_finished(client.get()) && SSL_is_init_finished(server.get());
}

} // namespace vorlix
