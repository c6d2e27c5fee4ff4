#include "config/access_password.h"

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"

namespace base {

namespace {

constexpr uint32_t salt_size = 16;

bool write(config_store_t& store, std::initializer_list<config_entry_t> entries, const char* what) {
    static const log_source_t log("access_password");
    const config_batch_t batch(store); // a digest never meets the salt of another one
    for (const auto& [key, value] : entries) {
        if (!store.write(layer_id_t::service, key, value)) {
            log_write_l5(log, "%s: this process can't write service.conf", what);
            return false;
        }
    }
    log_write_l6(log, "%s", what);
    return true;
}

bool write_password(config_store_t& store, const password_hash_t& password, const char* what) {
    return write(store, {{"kl.vorlix.pwd_hash", password.hash}, {"kl.vorlix.pwd_salt", password.salt}}, what);
}

} // namespace

password_hash_t password_hash_texts(char_view_t password) {
    const blob_t salt = random_blob(salt_size);
    return {blob_to_hex(password_digest(password, salt)), blob_to_hex(salt)};
}

bool access_password_set(config_store_t& store, char_view_t password) {
    return !password.empty() &&
           write_password(store, password_hash_texts(password), "The access password is set");
}

bool access_password_clear(config_store_t& store) {
    return write_password(store, {}, "The access password is removed");
}

bool token_salt_renew(config_store_t& store) {
    return write(
        store, {{"kl.vorlix.token_salt", blob_to_hex(random_blob(salt_size))}}, "The token salt is new");
}

} // namespace base
