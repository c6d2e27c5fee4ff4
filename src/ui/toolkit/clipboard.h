#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

void copy_text(const string_t& text); // to the desktop's clipboard, where it outlives the window

} // namespace app
