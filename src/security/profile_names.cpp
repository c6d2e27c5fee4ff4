#include "security/profile_names.h"

namespace app {

string_array_t profile_choices(const string_array_t& names, const translations_t& translations) {
    string_array_t texts;
    for (const string_t& name : names) {
        const string_t text = profile_display_name(name, translations);
        const bool is_own = text == name;
        const bool is_taken = is_own && profile_from_display_name(text, translations) != name;
        texts.push(is_taken ? "\"" + text + "\"" : text);
    }
    return texts;
}

} // namespace app
