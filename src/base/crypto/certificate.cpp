#include "base/crypto/certificate.h"

#include <openssl/evp.h>
#include <openssl/objects.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

namespace base {

namespace {

constexpr long validity = 18250L * 24 * 60 * 60; // in seconds

// Without it OpenSSL would stop and ask at the terminal.
int no_passphrase(char*, int, int, void*) {
    return -1;
}

// write puts the PEM form into the BIO that it gets. OpenSSL wipes the BIO's memory when it frees it.
string_t pem_from(auto write) {
    const openssl_errors_t errors;
    const bio_handle_t memory(BIO_new(BIO_s_mem()));
    char* text = nullptr;
    if (!memory || !write(memory.get()))
        return {};
    const long size = BIO_get_mem_data(memory.get(), &text);
    return char_view_t(text, size);
}

string_t name_text(const X509_NAME* name) {
    char text[1024] = "";
    if (name)
        X509_NAME_oneline(name, text, sizeof(text) - 1);
    return text;
}

bool add_common_name(X509_NAME* name, const string_t& text) {
    return X509_NAME_add_entry_by_NID(
        name, NID_commonName, MBSTRING_UTF8, bytes_of(text).data(), openssl_int(text.length()), -1, 0);
}

} // namespace

bool private_key_t::generate_rsa(uint32_t bits) {
    const openssl_errors_t errors;
    key_.reset(EVP_RSA_gen(bits));
    return is_set();
}

bool private_key_t::generate_ec(int curve) {
    const openssl_errors_t errors;
    const char* name = OBJ_nid2sn(curve);
    key_.reset(name ? EVP_EC_gen(name) : nullptr);
    return is_set();
}

bool private_key_t::load_pem(char_view_t text) {
    const openssl_errors_t errors;
    const bio_handle_t memory(BIO_new_mem_buf(text.data(), openssl_int(text.size())));
    key_.reset(memory ? PEM_read_bio_PrivateKey(memory.get(), nullptr, no_passphrase, nullptr) : nullptr);
    return is_set();
}

string_t private_key_t::pem_text() const {
    return pem_from([&](BIO* out) {
        return is_set() && PEM_write_bio_PrivateKey(out, get(), nullptr, nullptr, 0, nullptr, nullptr);
    });
}

bool certificate_t::issue_self_signed(const private_key_t& key, const string_t& common_name) {
    const openssl_errors_t errors;
    certificate_.reset();
    openssl_ptr<X509> made(X509_new());
    if (made && ASN1_INTEGER_set(X509_get_serialNumber(made.get()), 1) &&
        X509_gmtime_adj(X509_getm_notBefore(made.get()), 0) &&
        X509_gmtime_adj(X509_getm_notAfter(made.get()), validity) && X509_set_pubkey(made.get(), key.get()) &&
        add_common_name(X509_get_subject_name(made.get()), common_name) &&
        add_common_name(X509_get_issuer_name(made.get()), common_name) &&
        X509_sign(made.get(), key.get(), EVP_sha256()))
        certificate_ = std::move(made);
    return is_set();
}

bool certificate_t::load_pem(char_view_t text) {
    const openssl_errors_t errors;
    const bio_handle_t memory(BIO_new_mem_buf(text.data(), openssl_int(text.size())));
    certificate_.reset(memory ? PEM_read_bio_X509(memory.get(), nullptr, no_passphrase, nullptr) : nullptr);
    return is_set();
}

string_t certificate_t::pem_text() const {
    return pem_from([&](BIO* out) { return is_set() && PEM_write_bio_X509(out, get()); });
}

blob_t certificate_t::fingerprint() const {
    const openssl_errors_t errors;
    blob_t digest = blob_alloc(20);
    return is_set() && X509_digest(get(), EVP_sha1(), digest.writable(), nullptr) ? digest : blob_t();
}

string_t certificate_t::subject_text() const {
    return is_set() ? name_text(X509_get_subject_name(get())) : string_t();
}

string_t certificate_t::issuer_text() const {
    return is_set() ? name_text(X509_get_issuer_name(get())) : string_t();
}

} // namespace base
