#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// The file of the picture behind this user's desktop. "" where the desktop doesn't tell it. It may have to
// read files first.
string_t current_wallpaper_path();

} // namespace app
