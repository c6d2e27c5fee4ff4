#pragma once

#include "base/threads/dispatcher.h"
#include "config/store.h"
#include "net/tls_credentials.h"

namespace vorlix {

// Who this computer is for the relay network and for other computers: a key and its certificate, made at the
// first start and kept for good. Others know it by the certificate's fingerprint.
struct identity_t : ref_object_t {
    ref_ptr<private_key_t> private_key = make_ref<private_key_t>();
    ref_ptr<certificate_t> certificate = make_ref<certificate_t>();

    blob_t fingerprint() const { return certificate->fingerprint(); }

    // For TLS, as the settings are now.
    ref_ptr<tls_credentials_t> relay_credentials(const config_store_t& store) const;
    ref_ptr<tls_credentials_t> peer_credentials(const config_store_t& store) const;
};

// Reads it from the settings, or makes one, which is on the disk before anybody hears of it. Only the calling
// fiber waits, while the thread works. Empty when the fiber is to end; raises when there can't be a key.
ref_ptr<identity_t> identity_setup(config_store_t& store, dispatcher_t& disk);

} // namespace vorlix
