#include "session/service/restart_tokens.h"

#include "base/bytes/encodings.h"
#include "base/system/dates.h"
#include "base/text/format.h"
#include "base/text/parse.h"
#include "config/settings_map.h"

namespace app {

namespace {

constexpr uint64_t lifetime_us = seconds_to_us(30 * 60);

// Both lists go by the viewers' fingerprints:
//
//   kl.vorlix.accept_volatile_tokens=<fingerprint>:<token>
//   kl.vorlix.accept_volatile_tokens_info=<fingerprint>:<end in microseconds>,<profile>
struct lists_t {
    explicit lists_t(config_store_t& settings)
        : tokens(settings, layer_id_t::service, "kl.vorlix.accept_volatile_tokens"),
          infos(settings, layer_id_t::service, "kl.vorlix.accept_volatile_tokens_info") {}

    settings_map_t tokens, infos;
};

struct info_t {
    uint64_t end_us = 0;
    char_view_t profile;

    explicit info_t(char_view_t text) {
        const size_t comma = text.find(',');
        if (comma != text.npos && string_parse_uint64(text.substr(0, comma), end_us))
            profile = text.substr(comma + 1);
    }
    // The clock may have been set back meanwhile: that makes no token live longer.
    bool is_alive(uint64_t now_us) const { return now_us < end_us && end_us - now_us <= lifetime_us; }
};

} // namespace

void restart_token_store(config_store_t& settings, std::span<const uint8_t> viewer,
                         const restart_token_t& token, uint64_t now_us) {
    const config_batch_t batch(settings);
    lists_t lists(settings);
    for (const config_entry_t& entry : lists.infos.entries()) {
        if (!info_t(entry.value).is_alive(now_us)) {
            lists.tokens.remove(entry.name);
            lists.infos.remove(entry.name);
        }
    }
    const string_t name = blob_to_hex(blob_t(viewer));
    lists.tokens.set(name, blob_to_hex(token.token));
    lists.infos.set(name,
                    string_format("%u,%S", now_us + lifetime_us, profile_choice_to_text(token.profile)));
}

std::optional<restart_token_t> restart_token_find(config_store_t& settings, std::span<const uint8_t> viewer,
                                                  uint64_t now_us) {
    const lists_t lists(settings);
    const string_t name = blob_to_hex(blob_t(viewer));
    const auto token = lists.tokens.get(name);
    const auto info = lists.infos.get(name);
    if (!token || !info || !info_t(*info).is_alive(now_us))
        return {};
    return restart_token_t{blob_from_hex(*token), profile_choice_from_text(info_t(*info).profile)};
}

bool restart_token_remove(config_store_t& settings, std::span<const uint8_t> viewer) {
    const config_batch_t batch(settings);
    lists_t lists(settings);
    const string_t name = blob_to_hex(blob_t(viewer));
    lists.infos.remove(name);
    return lists.tokens.remove(name);
}

} // namespace app
