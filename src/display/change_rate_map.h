#pragma once

#include <cstdint>
#include <vector>

#include "display/block_map.h"

namespace app {

// How often each tile changes: a video does so many times a second. Counted over periods of a second. Whoever
// reads the rates ends a period that is over, so they fall when the picture stands still, too.
class change_rate_map_t {
public:
    explicit change_rate_map_t(extent_t size = {}, uint64_t now_ms = 0); // in pixels

    uint32_t columns() const { return columns_; }
    uint32_t rows() const { return rows_; }
    float value(uint32_t column, uint32_t row) const { // changes a second, in the last period
        return rates_[size_t{row} * columns_ + column];
    }

    void count(const block_map_t& changed, uint64_t now_ms); // of one frame, which has the map's size
    void end_period(uint64_t now_ms);                        // if it is over

private:
    uint32_t columns_;
    uint32_t rows_;
    uint64_t period_start_ms_;
    std::vector<uint32_t> counts_;
    std::vector<float> rates_;
};

} // namespace app
