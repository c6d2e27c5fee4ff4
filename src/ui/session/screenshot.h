#pragma once

#include "config/store.h"
#include "display/remote_picture.h"

namespace app {

// Where a screenshot of this moment goes: a new file in the folder that the user has chosen, or else in his
// folder for pictures.
string_t screenshot_path(const config_store_t& settings);

// Writes the picture as a PNG file that only this user can read; nothing stays of one that fails. It takes a
// while.
[[nodiscard]] bool save_screenshot(const surface_t& picture, const string_t& path);

} // namespace app
