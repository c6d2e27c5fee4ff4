#include "config/program_texts.h"

namespace base {

string_t window_title(const config_store_t& store) {
    const string_t title = store.read_text("kl.ui.window_title");
    return title.is_empty() ? product_display_name : title;
}

string_t wanted_language(const config_store_t& store) {
    const string_t chosen = store.read_text("kl.ui.lang");
    const bool is_automatic = store.read_bool("kl.ui.lang.auto").value_or(true);
    return is_automatic || chosen.is_empty() ? ui_language_from_env() : chosen;
}

bool alias_is_full(const config_store_t& store) {
    return store.read_text("kl.vorlix.alias").find("@") != string_t::not_found;
}

string_t app_status_text(const translations_t& translations, result_t result) {
    if (result == vorlix_invalid_ver)
        return translations.translate_key("kl.status.app.result.invalid_ver");
    string_t text = translations.translate_key("kl.status.app.closed");
    if (const uint32_t place = text.find("%s"); place != string_t::not_found)
        text = text.substr(0, static_cast<int32_t>(place)) + result.to_string() + text.substr(place + 2);
    return text;
}

} // namespace base
