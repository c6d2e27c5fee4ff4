#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <utility>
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
        const double time = number * 0.07;
        const auto left = static_cast<int32_t>(200 + 150 * std::sin(time));
        const auto top = static_cast<int32_t>(200 + 100 * std::cos(time * 0.7));
        return draw(extent,
                    [&](int32_t x, int32_t y) { return grain_t(land(x + left, y + top), random_() % 5); });
    }

    // Somebody who moves before a room that the camera passes slowly, as in most films. They have little
    // grain left where nothing moves, since they have been compressed before.
    surface_t person(extent_t extent, uint32_t number) {
        const double time = number * 0.07;
        const double scale = 360.0 / extent.height;
        const double sway = 30 * std::sin(time);
        const double nod = 10 * std::cos(time * 1.7);
        const auto left = static_cast<int32_t>(500 - sway / scale);
        const auto top = static_cast<int32_t>(300 - nod / scale);
        const auto pan = static_cast<int32_t>(number);
        return draw(extent, [&](int32_t x, int32_t y) {
            const double across = x * scale - 260 - sway;
            const double head = std::hypot(across / 90, (y * scale - 140 - nod) / 115);
            const double body = std::hypot(across / 260, (y * scale - 450 - nod / 3) / 230);
            if (std::min(head, body) < 1)
                return grain_t(50 + land(x + left, y + top), random_() % 5);
            return grain_t(land(x + pan, y), random_() % 16 == 0 ? 3 : 2);
        });
    }

private:
    using grain_t = std::pair<float, uint_fast32_t>; // the landscape there, and its grain
    static constexpr int32_t side = 1024;

    float land(int32_t x, int32_t y) const { return land_[static_cast<size_t>(y % side * side + x % side)]; }
    template <class Height>
    static surface_t draw(extent_t extent, Height height_at) {
        surface_t picture(extent, pixel_format_t::x8r8g8b8);
        for (int32_t y = 0; y < extent.height; ++y) {
            uint8_t* const row = picture.row(y);
            for (int32_t x = 0; x < extent.width; ++x) {
                const auto [value, brightness] = height_at(x, y);
                const float grain = static_cast<float>(brightness) - 2;
                const float colors[3] = {100 - value * 0.5F, 120 + value * 0.8F, 130 + value};
                for (int32_t c = 0; c < 3; ++c)
                    row[4 * x + c] = static_cast<uint8_t>(std::clamp(colors[c] + grain, 0.0F, 255.0F));
            }
        }
        return picture;
    }

    std::minstd_rand random_;
    std::vector<float> land_ = std::vector<float>(size_t{side} * side);
};

} // namespace app
