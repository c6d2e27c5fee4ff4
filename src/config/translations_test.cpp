/*
 * Follows a language from its code or from LANG to the texts and links that a user gets. Some
 * tests make translations_t directly, others go through ui_language_from_env() or
 * load_translations() with a small store. LANG belongs to the whole process and outlives a test,
 * so each case that depends on it sets it first.
 */
#include "config/translations.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <sstream>

#include "base/files/test_support.h"

namespace base {
namespace {

// The language is the one whose texts are used, the locale is what links contain. They part where
// a region shares the texts of another, as zh_TW does, or where English steps in, as for "nb".
TEST(translations, find_the_nearest_language) {
    const struct {
        const char *wanted, *language, *locale;
    } cases[] = {
        {"de", "de", "de"},
        {"pt_BR", "pt-br", "pt-br"},
        {"pt_PT", "pt", "pt"},
        {"en_US", "en", "en"},
        {"FR", "fr", "fr"},
        {"zh_TW", "zh-cl", "zh-tw"},
        {"zh_HK", "zh-cl", "zh-hk"},
        {"zh_MO", "zh-cl", "zh-mo"},
        {"zh_CN", "zh", "zh"},
        {"nb", "en", "nb"},
        {"fil", "en", "fil"},
        {"C", "en", "en"},
        {"C.UTF-8", "en", "en"},
        {"POSIX", "en", "en"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.wanted);
        const translations_t translations((string_t(c.wanted)));
        EXPECT_STREQ(translations.language().code, c.language);
        const string_t& text = translations.translate_key("kl.abook.item.menu.connect");
        // English is compared word for word. For the others it is enough that some text is there,
        // so translators can change theirs without breaking the test.
        EXPECT_TRUE(c.language == char_view_t("en") ? text == "Connect" : !text.is_empty());
        EXPECT_EQ(translations.translate_key_hashed("kl.help.error.messages.href"),
                  string_format("https://support.kelvane.com/%s/errors", c.locale));
    }
    // Both codes find the French texts, but the units depend on the code exactly as it was passed
    // in.
    EXPECT_TRUE(translations_t("fr").french_units());
    EXPECT_FALSE(translations_t("FR").french_units());
}

TEST(translations, are_there_for_every_language) {
    EXPECT_EQ(languages().size(), 29u);
    // Each listed code has to find its own entry. One like "pt-br" would otherwise be cut and end
    // at "pt" unnoticed.
    for (const language_t& language : languages())
        EXPECT_STREQ(translations_t(language.code).language().code, language.code);
}

TEST(translations, suit_the_usual_systems) {
    const std::pair<const char*, const char*> systems[] = {
        {"en", "C POSIX en_US en_GB ar_EG ca_ES fil_PH"},
        {"bg", "bg_BG"},
        {"cs", "cs_CZ"},
        {"da", "da_DK"},
        {"de", "de_DE de_AT de_CH de_LI de_LU de_BE"},
        {"el", "el_GR el_CY"},
        {"et", "et_EE"},
        {"es", "es_ES es_MX es_AR es_CO es_CL es_PE es_US"},
        {"fr", "fr_FR fr_CA fr_BE fr_CH fr_LU"},
        {"hr", "hr_HR"},
        {"it", "it_IT it_CH"},
        {"lt", "lt_LT"},
        {"hu", "hu_HU"},
        {"nl", "nl_NL nl_BE"},
        {"no", "nb_NO nn_NO no_NO"},
        {"pl", "pl_PL"},
        {"pt-br", "pt_BR"},
        {"pt", "pt_PT"},
        {"ro", "ro_RO"},
        {"ru", "ru_RU ru_UA"},
        {"sk", "sk_SK"},
        {"fi", "fi_FI"},
        {"sv", "sv_SE sv_FI"},
        {"tr", "tr_TR tr_CY"},
        {"uk", "uk_UA"},
        {"ja", "ja_JP"},
        {"zh", "zh_CN zh_SG"},
        {"zh-cl", "zh_TW zh_HK"},
        {"ko", "ko_KR"},
    };
    // Together with the comparison below, this makes a new language fail the test until it gets a
    // row of systems here.
    EXPECT_EQ(std::size(systems), languages().size());
    for (const auto& [language, names] : systems) {
        std::istringstream locales(names);
        for (std::string locale; locales >> locale;) {
            // "ca_ES" becomes "ca" and "fil_PH" becomes "fil". Neither has a translation, so both
            // end at English, the second without being cut to "fi".
            setenv("LANG", (locale + ".UTF-8").c_str(), 1);
            EXPECT_STREQ(translations_t(ui_language_from_env()).language().code, language) << locale;
        }
    }
}

// The environment wins if the automatic choice is on, can't be understood or comes with an empty
// language. In the "#0" row it is off and a language is chosen, so "pt_BR" stays stored in the
// user's spelling, though the texts found are those of pt-br.
TEST(translations, follow_the_settings_and_the_environment) {
    const struct {
        const char *environment, *automatic, *chosen, *language, *stored;
    } cases[] = {
        {"de_DE.UTF-8", "true", "", "de", "de"},
        {"de_DE.UTF-8", "true", "fr", "de", "de"},
        {"zh_TW.UTF-8", "1", "", "zh-cl", "zh-cl"},
        {"pt_PT.UTF-8", "true", "", "pt", "pt"},
        {"", "true", "fr", "en", "en"},
        {"de_DE.UTF-8", "false", "", "de", "de"},
        {"de_DE.UTF-8", "#0", "pt_BR", "pt-br", "pt_BR"},
        {"de_DE.UTF-8", "yes", "fr", "de", "de"}, // as if the user hadn't changed it
        {"de_DE.UTF-8", "", "fr", "de", "de"},
    };
    const scratch_dir_t scratch;
    const string_t path = scratch / "user.conf";
    for (const auto& c : cases) {
        SCOPED_TRACE(string_format("%s, %s, %s", c.environment, c.automatic, c.chosen).view());
        setenv("LANG", c.environment, 1);
        write_file(path, string_format("kl.ui.lang=%s\nkl.ui.lang.auto=%s\n", c.chosen, c.automatic).c_str());
        // A new store for each case reads the file just written and carries nothing over from the
        // case before.
        config_store_t store;
        store.add_file_layer(layer_id_t::user, path, 0600);
        EXPECT_STREQ(load_translations(store).language().code, c.language);
        // Asking for the user's layer shows that the choice was stored there, not merely used.
        EXPECT_EQ(store.read("kl.ui.lang", layer_id_t::user)->text, c.stored);
    }
}

TEST(translations, need_no_settings_of_a_user) { // as in the administrator's window
    setenv("LANG", "pl_PL.UTF-8", 1);
    config_store_t store;
    // There is no user's layer, so the write fails and kl.ui.lang stays empty. The language of the
    // environment has to be used without being stored.
    store.add_text_layer(layer_id_t::defaults, "kl.ui.lang=\nkl.ui.lang.auto=true\n");
    EXPECT_STREQ(load_translations(store).language().code, "pl");
}

// "C.UTF-8" has no "_" and comes back whole. It turns into English only later, in translations_t.
TEST(translations, speaks_the_language_of_the_environment) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "en"},
        {"en_US.UTF-8", "en"},
        {"de_DE.UTF-8", "de"},
        {"zh_CN.UTF-8", "zh"},
        {"zh_CN", "zh"},
        {"zh_SG.UTF-8", "zh"},
        {"zh_HK.UTF-8", "zh-cl"},
        {"nb_NO.UTF-8", "no"},
        {"nn_NO", "no"},
        {"pt_BR.UTF-8", "pt-br"},
        {"pt_PT.UTF-8", "pt"},
        {"C.UTF-8", "C.UTF-8"},
    };
    for (const auto& [locale, language] : cases) {
        setenv("LANG", locale, 1);
        EXPECT_EQ(ui_language_from_env(), language) << locale;
    }
    // A variable that isn't set is a different case from the empty one in the table, and both give
    // "en".
    unsetenv("LANG");
    EXPECT_EQ(ui_language_from_env(), "en");
}

} // namespace
} // namespace base
