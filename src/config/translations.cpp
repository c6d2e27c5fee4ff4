/*
 * Turns a language code into texts and links. The code is first brought into one spelling, then
 * matched against the table of languages, which may shorten it, and the result selects the
 * embedded texts, with the English ones behind them. Links get the shortened code and not that of
 * the language found, so the two can differ. At the start of a program load_translations() decides
 * between the settings and LANG and passes the winner through the same path.
 */
#include "config/translations.h"

#include <algorithm>
#include <cstdlib>

#include "base/text/ascii.h"
#include "config/resources.h"

namespace base {

namespace {

// Codes are in lower case with a hyphen, as normalized() makes them. The first entry is also the
// fallback of choose_language().
constexpr language_t all_languages[] = {
    {"en", "English"},
    {"bg", "Български"},
    {"cs", "Čeština"},
    {"da", "Dansk"},
    {"de", "Deutsch"},
    {"el", "Ελληνικά"},
    {"et", "Eesti"},
    {"es", "Español"},
    {"fr", "Français"},
    {"hr", "Hrvatski"},
    {"it", "Italiano"},
    {"lt", "Lietuvių"},
    {"hu", "Magyar"},
    {"nl", "Nederlands"},
    {"no", "Norsk (bokmål)"},
    {"pl", "Polski"},
    {"pt-br", "Português (Brasil)"},
    {"pt", "Português (Portugal)"},
    {"ro", "Română"},
    {"ru", "Русский"},
    {"sk", "Slovenčina"},
    {"fi", "Suomi"},
    {"sv", "Svenska"},
    {"tr", "Türkçe"},
    {"uk", "Українська"},
    {"ja", "日本語"},
    {"zh", "简体中文"},
    {"zh-cl", "繁體中文"},
    {"ko", "한국어"},
};

constexpr const char* log_source = "translations";

const language_t* find_language(char_view_t code) {
    const auto* const found = std::ranges::find(all_languages, code, &language_t::code);
    return found != std::end(all_languages) ? found : nullptr;
}

// "pt_BR" becomes "pt-br". An encoding is ignored only for the comparison, so "C.UTF-8" is seen as
// "c" and becomes "en".
string_t normalized(const string_t& code) {
    string_t locale = ascii_to_lower(code);
    locale.replace_char('_', '-');
    const char_view_t name = locale.view().substr(0, locale.view().find('.'));
    return name == "c" || name == "posix" ? string_t("en") : locale; // no language, and in links no page
}

const language_t* choose_language(string_t& locale) { // cuts a region that nobody knows
    // The locale is left alone here: "zh-tw" reads the texts of zh-cl, but its links keep zh-tw.
    if (locale == "zh-hk" || locale == "zh-mo" || locale == "zh-tw")
        return find_language("zh-cl");
    const language_t* language = find_language(locale);
    // Counts the letters before a region or an encoding. "pt-pt" has two and is cut to "pt", while
    // "fil" has three and stays whole.
    const size_t letters = std::min(locale.view().find_first_of("-.@"), locale.view().size());
    if (!language && letters != 3 && locale.length() > 2) { // "fil" is Filipino, not Finnish
        log_write_l6(
            log_source, "There is no translation for %S, but maybe for its first two letters", locale);
        locale = locale.substr(0, 2);
        language = find_language(locale);
    }
    if (language)
        return language;
    log_write_l5(log_source, "There is no translation for %S", locale);
    // The locale keeps a code such as "nb", so links can name a language that has no texts here.
    return all_languages;
}

char_view_t texts_of(const char* code) {
    return embedded_resource(string_format("translations/%s.txt", code));
}

} // namespace

std::span<const language_t> languages() {
    return all_languages;
}

// The order of the members matters: choose_language() may cut locale_, and texts_ needs language_.
translations_t::translations_t(const string_t& code)
    : french_units_(code == "fr"), locale_(normalized(code)), language_(choose_language(locale_)),
      texts_(texts_of(language_->code), texts_of("en")), links_(embedded_resource("links.txt")) {}

string_t translations_t::translate_key_hashed(char_view_t key) const {
    constexpr char_view_t mark = "${LOCALE}";
    const string_t& link = links_.lookup(key);
    // A link without the mark, or the empty text of an unknown key, is returned unchanged.
    const uint32_t place = link.find(mark);
    return place == string_t::not_found ? link
                                        : link.substr(0, place) + locale_ + link.substr(place + mark.size());
}

string_t ui_language_from_env() {
    const char* variable = std::getenv("LANG");
    if (!variable || !*variable)
        return "en";

    const char_view_t locale(variable);
    // Without a "_" or "." the search finds nothing and the whole text stays. "pt_BR.UTF-8" gives
    // "pt" and "pt_BR".
    const char_view_t language = locale.substr(0, locale.rfind('_'));
    const char_view_t region = locale.substr(0, locale.rfind('.'));
    if (language == "zh" && region != "zh_CN" && region != "zh_SG")
        return "zh-cl";
    if (language == "nb" || language == "nn") // Norwegian is written in two ways
        return "no";
    if (language == "pt" && region == "pt_BR")
        return "pt-br";
    return language;
}

translations_t load_translations(config_store_t& store) {
    // Read anew each time, because the write below may fail and then changes nothing.
    const auto chosen = [&store] { return store.read_text("kl.ui.lang"); };
    const auto is_automatic = store.read_bool("kl.ui.lang.auto");
    if (!is_automatic)
        log_write_l4(log_source, "kl.ui.lang.auto is neither true nor false, so it counts as true");
    const string_t usual = ui_language_from_env();
    if ((is_automatic.value_or(true) || chosen().is_empty()) && chosen() != usual)
        store.write(layer_id_t::user, "kl.ui.lang", usual);
    const string_t code = chosen(); // still none in the administrator's window, which has no user's settings
    return translations_t(code.is_empty() ? usual : code);
}

} // namespace base
