#include "config/access_password.h"

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"

namespace base {

namespace {

constexpr uint32_t salt_size = 16;

bool write_secret(config_store_t& store, char_view_t key, char_view_t value) {
    static const log_source_t log("access_password");
    if (!store.write(layer_id_t::service, key, value)) {
        log_write_l5(log, "this process can't write %S", key);
        return false;
    }
    log_write_l6(log, "%S is %s", key, value.empty() ? "removed" : "set");
    return true;
}

} // namespace

password_hash_t password_hash_texts(char_view_t password) {
    const blob_t salt = random_blob(salt_size);
    return {blob_to_hex(password_digest(password, salt)), blob_to_hex(salt)};
}

bool password_store(config_store_t& store, const password_keys_t& keys, const password_hash_t& password) {
    {
        const config_batch_t batch(store); // a hash never meets the salt of another one
        if (!write_secret(store, keys.hash, password.hash) || !write_secret(store, keys.salt, password.salt))
            return false;
    }
    if (!store.save(layer_id_t::service)) // system.conf may hold the only copy
        return false;
    const config_batch_t batch(store);
    store.write(layer_id_t::system, keys.hash, password.hash.is_empty() ? char_view_t() : secret_mark);
    store.write(layer_id_t::system, keys.salt, "");
    return true;
}

bool access_password_set(config_store_t& store, char_view_t password) {
    return !password.empty() && password_store(store, access_password_keys, password_hash_texts(password));
}

bool access_password_clear(config_store_t& store) {
    return password_store(store, access_password_keys, {});
}

bool token_salt_renew(config_store_t& store) {
    return write_secret(store, "kl.vorlix.token_salt", blob_to_hex(random_blob(salt_size))) &&
           store.save(layer_id_t::service);
}

} // namespace base
