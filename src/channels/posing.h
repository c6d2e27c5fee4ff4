#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// Whether a name begins with that word for a reader, as "Мe: yes" with a Russian letter does with "Me".
// Whoever calls himself as the user's own lines are called would put words into his mouth.
bool poses_as(char_view_t name, char_view_t word);

} // namespace app
