#include "config/program_texts.h"

#include "base/text/format.h"
#include "base/text/parse.h"

namespace base {

string_t window_title(const config_store_t& store) {
    const auto title = store.read("kl.ui.window_title");
    return title && !title->text.is_empty() ? title->text : product_display_name;
}

bool alias_is_full(const config_store_t& store) {
    const auto alias = store.read("kl.vorlix.alias");
    return alias && alias->text.find("@") != string_t::not_found;
}

string_t app_status_text(const translations_t& translations, result_t result) {
    if (result == vorlix_invalid_ver)
        return translations.translate_key("kl.status.app.result.invalid_ver");
    string_t text = translations.translate_key("kl.status.app.closed");
    if (const uint32_t place = text.find("%s"); place != string_t::not_found)
        text = text.substr(0, static_cast<int32_t>(place)) + result.to_string() + text.substr(place + 2);
    return text;
}

url_t url_add_campaign_tags(url_t link) {
    link.set_query(kv_list_t().add("utm_medium", "app").add("utm_source", "kllinux"));
    return link;
}

std::optional<bandwidth_limit_t> bandwidth_limit_parse(char_view_t text) {
    constexpr char_view_t limit_name = "enable_bandwidth_limit=", after_name = "limit_after=";
    string_array_t parts;
    string_split(text, parts, ',', false);
    std::optional<uint32_t> limit, after;
    for (const string_t& part : parts) {
        const bool is_limit = part.starts_with(limit_name);
        uint32_t number = 0;
        if ((!is_limit && !part.starts_with(after_name)) ||
            !string_parse_uint32(part.view().substr((is_limit ? limit_name : after_name).size()), number))
            return {};
        (is_limit ? limit : after) = number;
    }
    if (parts.count() != 2 || !limit || !after)
        return {};
    return bandwidth_limit_t{*limit, *after};
}

} // namespace base
