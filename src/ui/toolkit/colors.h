#pragma once

#include "base/names.h"
#include "base/system/color.h"

namespace app {

// The colours of the windows.
constexpr color_t rgb(uint8_t red, uint8_t green, uint8_t blue) {
    return {red, green, blue, 255};
}

constexpr color_t white = rgb(255, 255, 255);
constexpr color_t black = rgb(0, 0, 0);

constexpr color_t page_grey = rgb(240, 240, 240);  // behind pages
constexpr color_t strip_grey = rgb(232, 232, 232); // behind tabs
constexpr color_t frame_grey = rgb(230, 230, 230); // around entries and panels
constexpr color_t line_grey = rgb(203, 204, 201);  // around panels and tabs
constexpr color_t rule_grey = rgb(129, 129, 129);  // a line between groups
constexpr color_t quiet_grey = rgb(204, 208, 196); // buttons beside the one that matters
constexpr color_t disabled_grey = rgb(110, 110, 110);
constexpr color_t dark_grey = rgb(64, 64, 64); // drawings

constexpr color_t strong_blue = rgb(95, 136, 207);    // pressed, focused, the stripe of a panel
constexpr color_t light_blue = rgb(125, 166, 237);    // under the pointer
constexpr color_t selected_blue = rgb(159, 194, 252); // a row of a list
constexpr color_t accept_green = rgb(46, 151, 62);    // accept, connect
constexpr color_t alert_red = rgb(251, 65, 55);       // dismiss, end
constexpr color_t warning_amber = rgb(233, 164, 25);  // beware

} // namespace app
