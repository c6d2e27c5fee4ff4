#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/bytes/blob.h"
#include "session/profile_choice.h"

namespace app {

// With these, viewers come back after this computer has restarted, and go on with what they were granted.
// About those whom only a user had let in, the next one is asked: their choice is a plain one. A token is one
// viewer's, who is known by his fingerprint, and ends after 30 minutes or with its first use.
//
// Changes are on the disk only after config_store_t::save(layer_id_t::service).
struct restart_token_t {
    blob_t token;
    profile_choice_t profile;
};
void restart_token_store(config_store_t& settings, std::span<const uint8_t> viewer,
                         const restart_token_t& token, uint64_t now_us);
std::optional<restart_token_t> restart_token_find(config_store_t& settings, std::span<const uint8_t> viewer,
                                                  uint64_t now_us);
bool restart_token_remove(config_store_t& settings, std::span<const uint8_t> viewer); // false: it was gone

} // namespace app
