#pragma once

#include "ui/toolkit/drawing.h"

namespace app {

// By which people find this program on their desktop: the logo, unless a customised build brings its own.
picture_t program_icon(const drawing_t& usual = {"logo", 48});

// Whatever else such a build brings; not set where it has none.
picture_t custom_picture(char_view_t name);

} // namespace app
