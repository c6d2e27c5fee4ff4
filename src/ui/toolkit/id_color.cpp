#include "ui/toolkit/id_color.h"

#include <cmath>

#include "ui/toolkit/colors.h"

namespace app {

color_t id_to_color(uint32_t id, bool is_strong) {
    constexpr uint32_t lowest_id = 99999;
    if (id < lowest_id)
        return color_t::grey(144, 255);

    // The hue goes from blue to red, with less green than the others: texts on it stay readable.
    const float sector = 4.0F * (1.0F - static_cast<float>(id % 999999999) / 1e9F);
    const float part = sector - std::floor(sector);
    const float value = is_strong ? 1.0F : 0.6F;
    const uint8_t low = is_strong ? 93 : 56; // of red and blue
    const uint8_t high = is_strong ? 235 : 141;
    const uint8_t high_green = is_strong ? 155 : 93;
    const auto between = [value](float way, float scale) {
        return static_cast<uint8_t>((1.0F - 0.6F * way) * value * scale);
    };
    switch (static_cast<int>(sector)) {
    case 0:
        return rgb(high, between(1 - part, 155), low);
    case 1:
        return rgb(between(part, 235), high_green, low);
    case 2:
        return rgb(low, high_green, between(1 - part, 235));
    case 3:
        return rgb(low, between(part, 155), high);
    default:
        return rgb(low, is_strong ? 61 : 37, high);
    }
}

} // namespace app
