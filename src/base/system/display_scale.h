#pragma once

#include <cstdint>

#include "base/system/geometry.h"

namespace base {

// The resolution for which every size in this program is meant, in dots per inch.
constexpr int32_t reference_dpi = 96;

// The resolution of a screen. It turns what is meant into what is drawn, and back:
//
//   button_size * dpi.factors()          click / dpi.factors()
struct dpi_pair_t {
    int32_t horizontal = reference_dpi;
    int32_t vertical = reference_dpi;

    constexpr bool is_default() const { return *this == dpi_pair_t(); }
    constexpr scale_t factors() const { return ratio({}); }
    constexpr scale_t ratio(dpi_pair_t other) const {
        return {static_cast<float>(horizontal) / static_cast<float>(other.horizontal),
                static_cast<float>(vertical) / static_cast<float>(other.vertical)};
    }
    friend constexpr bool operator==(dpi_pair_t, dpi_pair_t) = default;
};

} // namespace base
