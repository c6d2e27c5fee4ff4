#pragma once

#include <cstdint>

#include "base/names.h"
#include "base/system/color.h"

namespace app {

// The colour that stands for a computer, always the same for its ID; in a strong and in a dark shade. Numbers
// that are no ID are grey.
color_t id_to_color(uint32_t id, bool is_strong);

} // namespace app
