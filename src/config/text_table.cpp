#include "config/text_table.h"

#include "base/text/escape.h"
#include "base/text/tokenizer.h"

namespace base {

namespace {

// Calls use(key, value) for each line.
template <class Use>
void for_each_entry(char_view_t text, const log_source_t& log, Use use) {
    for (tokenizer_t lines(text, "\r\n", true); lines.has_token(); lines.next()) {
        const string_t line = lines.token();
        const size_t equals = line.view().find('=');
        const char_view_t key = view_trim(line.view().substr(0, equals));
        if (equals == char_view_t::npos)
            log_write_l4(log, "Skipped the line \"%S\"", line);
        else
            use(key, line.substr(static_cast<uint32_t>(equals) + 1));
    }
}

bool may_be_opened(const url_t& url) {
    if (url.is_empty() || url.get_part(url_part_t::scheme) != "https")
        return false;
    const string_t host = url.has_part(url_part_t::host) ? url.get_part(url_part_t::host) : string_t();
    return host.find("kelvane") == string_t::not_found || host.ends_with("com");
}

} // namespace

text_table_t::text_table_t(char_view_t texts, char_view_t fallback_texts) {
    for (const char_view_t text : {texts, fallback_texts})
        for_each_entry(text, log_, [this](char_view_t key, const string_t& value) {
            texts_.try_emplace(key, string_unescape(view_trim(value.view())));
        });
}

const string_t& text_table_t::lookup(char_view_t key) const {
    const auto found = texts_.find(key);
    if (found != texts_.end())
        return found->second;
    log_write_l5(log_, "There is no text for %S", key);
    return empty_string;
}

web_link_table_t::web_link_table_t(char_view_t links, const string_t& locale) {
    constexpr char_view_t mark = "${LOCALE}";
    for_each_entry(links, log_, [&](char_view_t name, string_t link) {
        if (!name.ends_with(".href")) // a mail address
            return;
        if (const uint32_t place = link.find(mark); place != string_t::not_found)
            link = link.substr(0, place) + locale + link.substr(place + mark.size());
        const url_t url(string_unescape(view_trim(link.view())));
        if (may_be_opened(url))
            links_.try_emplace(name, url);
    });
}

url_t web_link_table_t::lookup(char_view_t name) const {
    const auto found = links_.find(name);
    if (found != links_.end())
        return found->second;
    log_write_l5(log_, "There is no link for %S", name);
    return {};
}

} // namespace base
