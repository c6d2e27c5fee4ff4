#pragma once

#include "base/names.h"
#include "base/system/geometry.h"

// For the widgets of this folder only.
namespace app {

constexpr int32_t reference_dpi = 96;

// Windows speak in pixels at 96 dpi, wherever they are shown. The toolkit turns each number into pixels of
// the screen where it hands it to GTK or cairo, and nowhere else. What comes back, such as widget_t::place(),
// are pixels of the screen.
double ui_scale();              // 1 at 96 dpi
int32_t scaled(int32_t pixels); // what can be seen stays so; below 0, as "what it needs" is, nothing changes
extent_t scaled(extent_t pixels);
int32_t unscaled(int32_t pixels); // from those of the screen

void set_ui_dpi(int32_t dpi); // once, before the first widget

} // namespace app
