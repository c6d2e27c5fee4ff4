#pragma once

#include "config/store.h"

namespace base {

// How a password is stored: as a digest with a salt of its own, both in lower-case hexadecimal digits.
struct password_hash_t {
    string_t hash;
    string_t salt;
};
password_hash_t password_hash_texts(char_view_t password);

struct password_keys_t {
    string_t hash;
    string_t salt;
};
inline const password_keys_t access_password_keys = {"kl.vorlix.pwd_hash", "kl.vorlix.pwd_salt"};

inline constexpr char_view_t secret_mark = "in service.conf"; // what system.conf has in a secret's place

// Whoever can read a hash can guess the password at leisure, so it goes to service.conf. system.conf, which
// every user can read, has a text in its place that is no hash and only tells that there is a password. No
// hash removes the password. False where the process can't write service.conf.
bool password_store(config_store_t& store, const password_keys_t& keys, const password_hash_t& password);

// The password for unattended access. They return false where the process can't write service.conf.
bool access_password_set(config_store_t& store, char_view_t password); // false, too, for an empty one
bool access_password_clear(config_store_t& store);

// Ends all logon tokens that this computer has given out.
bool token_salt_renew(config_store_t& store);

} // namespace base
