/*
 * Keeps one factor for the whole interface, set from the screen's dpi, and converts lengths by it
 * in both directions.
 */
#include "ui/toolkit/scale.h"

#include <algorithm>
#include <cmath>

#include "base/errors/log.h"

namespace app {

namespace {

float factor = 1;

} // namespace

void set_ui_dpi(int32_t dpi) {
    factor = static_cast<float>(dpi) / reference_dpi;
    log_write_l6("scale", "%s (%.2f)", factor > 1 ? "a raised resolution" : "the base resolution", factor);
}

double ui_scale() {
    return factor;
}

int32_t scaled(int32_t pixels) {
    if (pixels <= 0)
        return pixels;
    // At 144 dpi, 3 becomes 4.5 and so 5; at 40 dpi, 1 would round to 0 and vanish.
    return std::max(1, static_cast<int32_t>(std::lround(pixels * ui_scale())));
}

extent_t scaled(extent_t pixels) {
    return {scaled(pixels.width), scaled(pixels.height)};
}

int32_t unscaled(int32_t pixels) {
    return static_cast<int32_t>(std::lround(pixels / ui_scale()));
}

} // namespace app
