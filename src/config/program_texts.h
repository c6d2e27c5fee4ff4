#pragma once

#include <cstdint>
#include <optional>

#include "base/errors/result.h"
#include "base/net/url.h"
#include "config/translations.h"

namespace base {

// Small texts that several windows, the session and the service share.

inline constexpr const char* product_display_name = "Kelvane";
string_t window_title(const config_store_t& store);

// An alias with its group, as "alice@office". Users can be offered one where this computer has none yet, and
// belongs to the installation of the whole computer.
bool alias_is_full(const config_store_t& store);
inline bool alias_offer_global(const config_store_t& store, bool is_system_wide) {
    return is_system_wide && !alias_is_full(store);
}

string_t app_status_text(const translations_t& translations, result_t result); // why the program has ended

url_t url_add_campaign_tags(
    url_t link); // for links to help; one with a query raises duplicate_key_exception_t

// "enable_bandwidth_limit=10,limit_after=#1F", in either order. Nothing for any other text.
struct bandwidth_limit_t {
    uint32_t limit;
    uint32_t limit_after;

    friend bool operator==(const bandwidth_limit_t&, const bandwidth_limit_t&) = default;
};
std::optional<bandwidth_limit_t> bandwidth_limit_parse(char_view_t text);

} // namespace base
