#pragma once

#include "base/names.h"
#include "config/translations.h"

namespace app {

// The texts of all windows, in one language. Each process with windows chooses it once, before the first of
// them; until then it is English.
void set_translations(translations_t texts);
const translations_t& translations();

inline const string_t& tr(char_view_t key) {
    return translations().translate_key(key);
}

} // namespace app
