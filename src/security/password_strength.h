#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// How long somebody needs who guesses.
enum class password_strength_t { weak, medium, safe }; // a weak one isn't taken
password_strength_t password_strength(char_view_t password);

} // namespace app
