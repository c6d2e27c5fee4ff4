#include "relay/identity.h"

#include <openssl/x509.h>

#include "actor/run_on.h"
#include "base/bytes/encodings.h"
#include "base/system/version.h"
#include "base/text/format.h"
#include "base/text/secret_text.h"
#include "config/setting.h"

namespace vorlix {

namespace {

const log_source_t log_source("identity");

constexpr const char* key_name = "kl.vorlix.pkey";
constexpr const char* certificate_name = "kl.vorlix.cert";
constexpr uint32_t key_bits = 2048;

ref_ptr<tls_credentials_t> credentials_of(const identity_t& identity, string_t ciphers) {
    auto made = make_ref<tls_credentials_t>();
    made->private_key = identity.private_key;
    made->certificate = identity.certificate;
    made->dh_group = "modp_2048";
    made->cipher_list = std::move(ciphers);
    return made;
}

bool load(const config_store_t& store, const identity_t& identity) {
    const secret_text_t key{store.read_text(key_name)};
    const string_t certificate = store.read_text(certificate_name);
    if (key.is_empty() && certificate.is_empty())
        return false;
    if (identity.private_key->load_pem(key) && identity.certificate->load_pem(certificate) &&
        X509_check_private_key(identity.certificate->get(), identity.private_key->get()) == 1)
        return true;
    log_write_l4(log_source, "the stored key and certificate can't be used: this computer gets new ones");
    return false;
}

void make(config_store_t& store, const identity_t& identity) {
    log_write_l6(log_source, "this computer gets a key and a certificate");
    if (!identity.private_key->generate_rsa(key_bits) ||
        !identity.certificate->issue_self_signed(*identity.private_key, "Kelvane Client"))
        throw exception_t("There is no key for this computer.");
    {
        const config_batch_t both(store); // in one file, which is replaced as a whole
        const secret_text_t key{identity.private_key->pem_text()};
        store.write(layer_id_t::service, key_name, key);
        store.write(layer_id_t::service, certificate_name, identity.certificate->pem_text());
    }
    if (!store.save(layer_id_t::service))
        log_write_l4(log_source, "the key can't be saved: after the next start this is another computer");
}

} // namespace

ref_ptr<identity_t> identity_setup(config_store_t& store, dispatcher_t& disk) {
    const auto identity = make_ref<identity_t>();
    const bool is_done = fiber::fiber_run_on(disk, [&] {
        if (!load(store, *identity))
            make(store, *identity);
        const config_batch_t batch(store);
        setting_t<string_t> fingerprint(store, layer_id_t::system, "kl.vorlix.fpr");
        const bool is_first = fingerprint.get().is_empty();
        if (fingerprint.set_if_new(blob_to_hex(identity->fingerprint())) && !is_first) {
            // The address in the file is another computer's. Its own one comes with the relay's greeting.
            setting_t<uint32_t>(store, layer_id_t::system, "kl.vorlix.id").set_if_new(0);
            setting_t<string_t>(store, layer_id_t::system, "kl.vorlix.alias").set_if_new("");
        }
    });
    return is_done ? identity : nullptr;
}

ref_ptr<tls_credentials_t> identity_t::relay_credentials(const config_store_t& store) const {
    auto made = credentials_of(*this, store.read_text("kl.vorlix.svr_ciphers"));
    made->alpn = string_format("kelvane/%s/linux", version_text);
    // Several have a ";" between them, or stand one behind the other, as in a bundle.
    constexpr char_view_t begin = "-----BEGIN ";
    const string_t texts = store.read_text("kl.vorlix.ca_certs");
    for (size_t at = texts.view().find(begin); at != char_view_t::npos;
         at = texts.view().find(begin, at + 1)) {
        auto authority = make_ref<certificate_t>();
        if (authority->load_pem(texts.view().substr(at)))
            made->trusted.push_back(std::move(authority));
        else
            log_write_l4(log_source, "one of kl.vorlix.ca_certs is no certificate");
    }
    if (made->trusted.empty())
        log_write_l4(log_source, "kl.vorlix.ca_certs names nobody who could vouch for a relay");
    return made;
}

ref_ptr<tls_credentials_t> identity_t::peer_credentials(const config_store_t& store) const {
    auto made = credentials_of(*this, store.read_text("kl.vorlix.cli_ciphers"));
    made->accept_self_signed = true;
    return made;
}

} // namespace vorlix
