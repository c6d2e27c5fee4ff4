#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "display/surface.h"

namespace app {

// A camera that moves over a landscape, with the grain of a real one.
class film_t {
public:
    film_t() {
        for (int32_t cell = 256, strength = 64; cell >= 2; cell /= 2, strength = strength * 3 / 5) {
            const int32_t cells = side / cell;
            std::vector<float> heights(static_cast<size_t>(cells * cells));
            for (float& value : heights)
                value = static_cast<float>(static_cast<int32_t>(random_() % 2001) - 1000) / 1000;
            for (int32_t y = 0; y < side; ++y) {
                for (int32_t x = 0; x < side; ++x) {
                    const auto at = [&](int32_t cx, int32_t cy) {
                        return heights[static_cast<size_t>(cy % cells * cells + cx % cells)];
                    };
                    const auto smooth = [cell](int32_t v) {
                        const float part = static_cast<float>(v % cell) / static_cast<float>(cell);
                        return part * part * (3 - 2 * part);
                    };
                    const int32_t cx = x / cell;
                    const int32_t cy = y / cell;
                    land_[static_cast<size_t>(y * side + x)] +=
                        static_cast<float>(strength) *
                        std::lerp(std::lerp(at(cx, cy), at(cx + 1, cy), smooth(x)),
                                  std::lerp(at(cx, cy + 1), at(cx + 1, cy + 1), smooth(x)),
                                  smooth(y));
                }
            }
        }
    }

    surface_t frame(extent_t extent, uint32_t number) {
        surface_t picture(extent, pixel_format_t::x8r8g8b8);
        const double time = number * 0.07;
        const auto left = static_cast<int32_t>(200 + 150 * std::sin(time));
        const auto top = static_cast<int32_t>(200 + 100 * std::cos(time * 0.7));
        for (int32_t y = 0; y < extent.height; ++y) {
            uint8_t* const row = picture.row(y);
            for (int32_t x = 0; x < extent.width; ++x) {
                const float value = land_[static_cast<size_t>((y + top) % side * side + (x + left) % side)];
                const float grain = static_cast<float>(random_() % 5) - 2;
                const float colors[3] = {100 - value * 0.5F, 120 + value * 0.8F, 130 + value};
                for (int32_t c = 0; c < 3; ++c)
                    row[4 * x + c] = static_cast<uint8_t>(std::clamp(colors[c] + grain, 0.0F, 255.0F));
            }
        }
        return picture;
    }

private:
    static constexpr int32_t side = 1024;
    std::minstd_rand random_;
    std::vector<float> land_ = std::vector<float>(size_t{side} * side);
};

} // namespace app
