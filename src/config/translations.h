#pragma once

#include <span>

#include "config/store.h"
#include "config/text_table.h"

namespace base {

struct language_t {
    const char* code;
    const char* name; // as its speakers call it, for the choice in the settings
};
std::span<const language_t> languages(); // English comes first

// The texts and web links of the user interface, in one language. Nothing changes them, so any thread may
// look them up.
class translations_t {
public:
    // Takes a code as users and their systems write it: "de", "pt_BR", "zh-TW". English stands in for a
    // language that isn't there, and for texts that a language lacks.
    explicit translations_t(const string_t& code);

    const language_t& language() const { return *language_; }
    const string_t& translate_key(char_view_t key) const { return texts_.lookup(key); } // "" for no text
    string_t translate_key_hashed(char_view_t key) const; // of a page of our website, "*.href"
    bool french_units() const { return french_units_; }   // "Kio", not "KiB"

private:
    bool french_units_;
    string_t locale_; // what links get
    const language_t* language_;
    text_table_t texts_;
    text_table_t links_;
};

// The language that LANG asks for: "en" without one, "zh" or "zh-cl", "pt" or "pt-br", "no" for both kinds of
// Norwegian, else what stands in front of the last "_". Whether it has a translation is another question.
string_t ui_language_from_env();

// In the language that the settings ask for. Unless the user chose one there, it is that of the environment,
// which is then stored. Each process with windows does this once, at its start.
translations_t load_translations(config_store_t& store);

} // namespace base
