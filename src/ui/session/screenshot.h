#pragma once

#include "config/store.h"
#include "display/remote_picture.h"

namespace app {

// Where a screenshot of this moment goes: a new file in the user's folder for pictures, or in the one that he
// has chosen. "" where there is no such folder.
string_t screenshot_path(const config_store_t& settings);

// Writes the picture as a PNG file that only this user can read. It takes a while.
[[nodiscard]] bool save_screenshot(const surface_t& picture, const string_t& path);

} // namespace app
