#pragma once

#include <cstdint>

namespace app {

// The character that a key writes by this keysym, 0 where it writes none. Keys that do something, such as
// Return, and those of the keypad count as keys without one.
char32_t keysym_character(uint32_t keysym);

bool keysym_is_dead(uint32_t keysym); // an accent that waits for its letter

} // namespace app
