#pragma once

#include "config/store.h"

namespace base {

// How a password is stored: as a digest with a salt of its own, both in lower-case hexadecimal digits.
struct password_hash_t {
    string_t hash;
    string_t salt;
};
password_hash_t password_hash_texts(char_view_t password);

// The password for unattended access, in service.conf. The service and the administrator's settings use
// these; they return false where the process can't write that file.
bool access_password_set(config_store_t& store, char_view_t password); // false, too, for an empty one
bool access_password_clear(config_store_t& store);

// Ends all logon tokens that this computer has given out.
bool token_salt_renew(config_store_t& store);

} // namespace base
