/*
 * Makes the windows speak another language for the pictures and finds texts that stayed English.
 * SPEAK names a language, or "long" for English stretched and accented, or "widest" for the widest
 * translation of each text. speak() builds that translation, writes a dictionary back to English
 * for the tests, which look for English texts, and notes which English texts and words would be
 * out of place. foreign_texts() later compares what is on the screen with these notes, so it finds
 * nothing unless speak() has run.
 */
#include "window_sheet/language.h"

#include <pango/pangocairo.h>

#include <cstdlib>
#include <regex>
#include <set>

#include "base/text/utf8.h"
#include "config/resources.h"
#include "ui/test_cut_texts.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

const string_t spoken = std::getenv("SPEAK") ? std::getenv("SPEAK") : "en";
bool is_long() {
    return spoken == "long";
}
bool is_widest() {
    return spoken == "widest";
}

// A translation is made of built-in texts: this opens it for one that isn't.
template <auto member>
struct opened_t {
    // A friend defined in the class can reach the member, whatever its access, through the pointer
    // that the template is given.
    friend text_table_t& table_of(translations_t& translations) { return translations.*member; }
};
// Access isn't checked for names in an explicit instantiation, so a private member may be named
// here and nowhere else outside its class.
template struct opened_t<&translations_t::texts_>;
// Without this declaration an ordinary call wouldn't find the friend, which is only defined inside
// the template.
text_table_t& table_of(translations_t& translations);

// Brackets show where a text is cut off, accents show that it went through the translation, and
// tildes add length. "OK" becomes "[ÖK]" and "Cancel" becomes "[Çáñçél ~~~]".
string_t lengthened(const string_t& english) {
    constexpr char_view_t plain = "AaCcEeGgHhIiJjNnOoSsUuYyZz";
    constexpr const char* accented[] = {"Â", "á", "Ç", "ç", "É", "é", "Ĝ", "ĝ", "Ĥ", "ĥ", "Î", "î", "Ĵ",
                                        "ĵ", "Ñ", "ñ", "Ö", "ö", "Ŝ", "š", "Û", "ü", "Ý", "ý", "Ž", "ž"};
    // These parts pass unchanged: placeholders such as %s, escapes such as \n, and the name of the
    // program. Changed, they would no longer be understood or recognized.
    static const std::regex kept(R"(%[-0-9.]*[a-zA-Z]|\\.|Kelvane)");
    const std::string text(english.view());
    std::string result = "[";
    std::string rest = text;
    const auto accent = [&](const std::string& part) {
        for (const char letter : part) {
            const size_t place = plain.find(letter);
            result += place == plain.npos ? std::string(1, letter) : accented[place];
        }
    };
    for (std::smatch found; std::regex_search(rest, found, kept); rest = found.suffix()) {
        accent(found.prefix());
        result += found.str();
    }
    accent(rest);
    // Short texts grow the most in translation. Below 20 bytes the count runs up to the full size,
    // from there on to two fifths of it: 50 bytes give 20, and 17 tildes, as it starts at 3.
    const size_t more = text.size() < 20 ? text.size() : text.size() * 2 / 5;
    for (size_t i = 3; i < more; ++i) // long texts are made of words
        result += i == 3 || i % 9 == 0 ? " ~" : "~";
    return result + "]";
}

template <class Use>
void for_each_english(Use use) {
    const std::string texts(embedded_resource("translations/en.txt"));
    std::istringstream lines(texts);
    for (std::string line; std::getline(lines, line);) {
        // Only the first equals sign divides the line, so a text may contain others.
        const size_t equals = line.find('=');
        use(line.substr(0, equals), line.substr(equals + 1));
    }
}

// Each text in the language in which it takes the most room.
string_t widest_texts() {
    PangoContext* const context = pango_font_map_create_context(pango_cairo_font_map_get_default());
    PangoLayout* const layout = pango_layout_new(context);
    std::vector<translations_t> all;
    for (const language_t& language : languages())
        all.emplace_back(language.code);
    string_t lines;
    for_each_english([&](const std::string& key, const std::string& english) {
        string_t widest(english);
        int most = 0;
        for (const translations_t& translations : all) {
            const string_t text = translations.translate_key(key);
            int width = 0;
            pango_layout_set_text(layout, text.c_str(), -1);
            pango_layout_get_pixel_size(layout, &width, nullptr);
            // With equal widths the earlier language stays. A text that has no width in any of
            // them stays English.
            if (width > most) {
                most = width;
                widest = text;
            }
        }
        // The table is read line by line, so a line break within a text must be written as an
        // escape again.
        widest.replace_char_with_text('\n', "\\n");
        lines += string_t(key) + "=" + widest + "\n";
    });
    // Both were created here and are given back. The font map is Pango's own and isn't.
    g_object_unref(layout);
    g_object_unref(context);
    return lines;
}

std::set<std::string> english_texts; // that read otherwise in the language
std::set<std::string> english_words; // which a name or a path has hardly alone

std::vector<std::string> words(const std::string& text) {
    // Runs of at least three plain letters. Accents break them up, so "Çáñçél" has no word at all.
    static const std::regex word("[A-Za-z]{3,}");
    return {std::sregex_token_iterator(text.begin(), text.end(), word), {}};
}

// Whatever isn't in brackets hasn't been translated.
bool is_english(const std::string& text) {
    if (english_texts.contains(text))
        return true;
    const std::vector<std::string> its_words = words(text);
    // Catches texts put together from several parts, which aren't in the list as a whole. This
    // works only for "long", where a translated text starts with a bracket; real languages share
    // too many words with English.
    return is_long() && !text.starts_with('[') && !its_words.empty() &&
           std::ranges::all_of(its_words,
                               [](const std::string& word) { return english_words.contains(word); });
}

} // namespace

void speak() {
    // FONTS goes first. With SPEAK alone the system's fonts are used, and with neither the setting
    // stays as it is.
    if (const char* const fonts = std::getenv("FONTS"))
        setenv("FONTCONFIG_FILE", fonts, 1);
    else if (std::getenv("SPEAK"))
        unsetenv("FONTCONFIG_FILE"); // the tests' own fonts lack the letters of some
    // The two artificial languages start from English, and their texts replace the table below.
    translations_t translations(is_long() || is_widest() ? "en" : spoken);
    if (is_long()) {
        std::string lines;
        for_each_english([&](const std::string& key, const std::string& text) {
            lines += key + "=" + (text.empty() ? "" : lengthened(text).c_str()) + "\n";
        });
        table_of(translations) = text_table_t(lines, "");
    }
    if (is_widest())
        table_of(translations) = text_table_t(widest_texts(), "");
    const translations_t english("en");
    std::string dictionary;
    for_each_english([&](const std::string& key, const std::string&) {
        const std::string text(english.translate_key(key).view());
        const std::string meant(translations.translate_key(key).view());
        // Pairs of the shown text and the English one, each closed by a zero byte, since texts may
        // contain line breaks.
        dictionary += meant + '\0' + text + '\0';
        if (!is_long()) // whose short texts are longer than any translation's
            own_texts.insert(meant);
        // Texts that read the same in both languages can't be told apart and aren't noted. With
        // SPEAK at "en" nothing is noted, so nothing is ever found.
        if (text != meant && key != "kl.cfg.ui.lang.hint") // which speaks the language of the next start
            english_texts.insert(text);
        for (const std::string& word : words(text))
            english_words.insert(word);
    });
    english_words.erase("Kelvane");
    // Static, so that the folder outlives this call and the dictionary is still there when the
    // tests look for it.
    static const scratch_dir_t folder;
    const string_t path = folder / "english";
    write_file(path, dictionary);
    setenv("WINDOW_TEXTS_ENGLISH", path.c_str(), 1);
    test_windows(); // its start still changes the environment
    set_translations(std::move(translations));
}

std::string foreign_texts() {
    std::string found;
    std::set<std::tuple<int32_t, int32_t, int32_t, int32_t>> places; // what comes second is told in English
    for (const test_desktop_t::shown_t& shown : test_windows().desktop.shown()) {
        const rect_t& place = shown.place;
        // Of several items in exactly the same place only the first is looked at.
        if (!places.emplace(place.left, place.top, place.right, place.bottom).second)
            continue;
        for (const std::string& text : {shown.text, shown.tooltip}) {
            if (is_english(text))
                found += "\n  " + text;
        }
    }
    return found;
}

} // namespace app
