#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// How long somebody needs who guesses.
enum class password_strength_t { weak, medium, safe };
password_strength_t password_strength(char_view_t password);
inline bool password_is_strong(char_view_t password) { // enough to be taken
    return password_strength(password) != password_strength_t::weak;
}

} // namespace app
