/*
 * Counts for each tile the frames in which it changed, and turns the counts into rates when a
 * period is over. Both count() and end_period() can end one, so a rate stays the same until the
 * next call after its second has passed.
 */
#include "display/change_rate_map.h"

#include <algorithm>

#include "base/errors/exception.h"

namespace app {

namespace {

constexpr uint64_t period_ms = 1000;
constexpr uint32_t blocks_per_tile = tile_size / block_size;

// Rounds up, so a partial tile at the edge counts; 64 bits keep the sum from overflowing.
uint32_t tiles_in(int32_t pixels) {
    return static_cast<uint32_t>((int64_t{pixels} + tile_size - 1) / tile_size);
}

} // namespace

change_rate_map_t::change_rate_map_t(extent_t size, uint64_t now_ms)
    : columns_(tiles_in(size.width)), rows_(tiles_in(size.height)), period_start_ms_(now_ms),
      counts_(size_t{columns_} * rows_), rates_(counts_.size()) {}

void change_rate_map_t::count(const block_map_t& changed, uint64_t now_ms) {
    if (tiles_in(changed.size().width) != columns_ || tiles_in(changed.size().height) != rows_)
        throw invalid_argument_exception_t("changed");
    // Comes first, so that a frame arriving after the period's end counts towards the next one.
    end_period(now_ms);
    for (uint32_t row = 0; row < rows_; ++row) {
        uint32_t top = row * blocks_per_tile;
        const uint32_t bottom = std::min(top + blocks_per_tile, changed.rows());
        while (top < bottom && !changed.is_row_marked(top)) // most of a still picture ends here
            ++top;
        if (top == bottom)
            continue;
        for (uint32_t column = 0; column < columns_; ++column) {
            const uint32_t left = column * blocks_per_tile;
            const uint32_t right = std::min(left + blocks_per_tile, changed.columns());
            // A tile counts once a frame, however many of its blocks are marked.
            uint8_t marks = 0;
            for (uint32_t y = top; y < bottom; ++y)
                for (uint32_t x = left; x < right; ++x)
                    marks |= changed.row(y)[x];
            counts_[size_t{row} * columns_ + column] += marks != 0;
        }
    }
}

void change_rate_map_t::end_period(uint64_t now_ms) {
    // Unsigned, so now_ms mustn't lie before the period's start.
    const uint64_t elapsed_ms = now_ms - period_start_ms_;
    if (elapsed_ms < period_ms)
        return;
    for (size_t i = 0; i < counts_.size(); ++i)
        rates_[i] = static_cast<float>(counts_[i]) * 1000 / static_cast<float>(elapsed_ms);
    std::fill(counts_.begin(), counts_.end(), 0);
    period_start_ms_ = now_ms;
}

} // namespace app
