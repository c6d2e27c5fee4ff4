#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "display/block_map.h"

namespace app {

// Finds out how far content has moved between two frames, as when a page scrolls: (0, -60) for a text that
// went up by 60 pixels. It takes a square of 64x64 pixels from the old frame, looks for it near its place in
// the new one, and follows what it has found over the next frames. It may be wrong or miss a movement, so
// compare the blocks (moved_blocks).
class scroll_detector_t {
public:
    // (0, 0) where nothing moved, or it can't be told. Both frames have 4 bytes a pixel and the size of
    // `changed`.
    point_t detect(const surface_t& previous, const surface_t& next, const block_map_t& changed,
                   uint64_t now_ms);

private:
    static constexpr int32_t pattern_size = 64;

    bool take_pattern(const surface_t& frame, point_t center);
    bool is_pattern_at(const surface_t& frame, point_t corner, uint32_t& compared_rows) const;
    std::optional<point_t> find_pattern(const surface_t& frame, const rect_t& area) const;
    std::optional<point_t> follow_pattern(const surface_t& frame); // its displacement

    std::array<std::array<uint32_t, pattern_size>, pattern_size> pattern_; // colours, row by row
    point_t landmark_; // a pixel of the pattern that isn't its background
    point_t pattern_center_;
    bool is_following_ = false;
    uint64_t last_moved_ms_ = 0;
};

} // namespace app
