/*
 * Keeps valid UTF-8 and converts anything else through wide characters.
 */
#include "ui/toolkit/valid_text.h"

#include <glib.h>

namespace app {

string_t valid_text(const string_t& text) {
    return g_utf8_validate(text.c_str(), -1, nullptr) ? text : string_t(text.wide());
}

} // namespace app
