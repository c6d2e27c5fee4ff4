#include "ui/toolkit/scale.h"

#include <algorithm>
#include <cmath>

#include "base/errors/log.h"

namespace app {

namespace {

dpi_pair_t screen_dpi;

} // namespace

void set_ui_dpi(dpi_pair_t dpi) {
    screen_dpi = dpi;
    const log_source_t log("scale");
    const scale_t factors = dpi.factors();
    log_write_l6(log, "vertical %.2f, horizontal %.2f", factors.y, factors.x);
    log_write_l6(log, "%s", factors.x > 1 || factors.y > 1 ? "a raised resolution" : "the base resolution");
}

double ui_scale() {
    return screen_dpi.factors().x;
}

int32_t scaled(int32_t pixels) {
    if (pixels <= 0)
        return pixels;
    return std::max(1, static_cast<int32_t>(std::lround(pixels * ui_scale())));
}

extent_t scaled(extent_t pixels) {
    return {scaled(pixels.width), scaled(pixels.height)};
}

} // namespace app
