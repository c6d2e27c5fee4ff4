#pragma once

#include <optional>

#include "base/bytes/blob.h"
#include "base/containers/array.h"
#include "config/store.h"

namespace app {

using namespace base;

// The second factor of an unattended login: a code of six digits that changes every 30 seconds (TOTP, RFC
// 6238). The user's authenticator makes it from a key of 15 bytes that it shares with this computer. Where
// the feature is switched off, there is no key, whatever is stored.

blob_t two_factor_key_generate();

bool two_factor_is_enabled(const config_store_t& store); // and has a key
string_t two_factor_key_text(const config_store_t& store);
blob_t two_factor_key_load(const config_store_t& store);
// The key goes to service.conf. system.conf, which every user can read, only tells that there is one. An
// empty key removes it. False where nothing was stored.
bool two_factor_key_store(config_store_t& store, const blob_t& key);
void two_factor_key_migrate(config_store_t& store); // from where administrators and older versions stored it

// Those of the step before, of this one and of the next: clocks differ. Empty without a key.
array_t<string_t> totp_codes(const blob_t& key, uint64_t time_us);
array_t<string_t> two_factor_codes(const config_store_t& store, uint64_t time_us);

// A login. The first tells of which step a code is; nothing where it is wrong. The second uses that up, with
// all steps before it: a code is good once, also after a restart, and whatever a relay says about the time.
std::optional<uint64_t> two_factor_step(const config_store_t& store, const string_t& code, uint64_t time_us);
bool two_factor_use_step(config_store_t& store, uint64_t step); // false: it has been
// What a user has typed, or copied from an authenticator, which shows "123 456".
string_t totp_code_of(char_view_t typed);

} // namespace app
