#pragma once

#include "base/errors/result.h"
#include "config/translations.h"

namespace base {

// Small texts that several windows, the session and the service share.

inline constexpr const char* product_display_name = "Kelvane";
string_t window_title(const config_store_t& store);

// The code of the language that the settings ask for by now. A window speaks the one of its start.
string_t wanted_language(const config_store_t& store);

// An alias with its group, as "alice@office". Users can be offered one where this computer has none yet, and
// belongs to the installation of the whole computer.
bool alias_is_full(const config_store_t& store);
inline bool alias_offer_global(const config_store_t& store, bool is_system_wide) {
    return is_system_wide && !alias_is_full(store);
}

string_t app_status_text(const translations_t& translations, result_t result); // why the program has ended

} // namespace base
