#pragma once

#include <cstdint>
#include <optional>
#include <vector>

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
    bool take_pattern(const surface_t& frame, point_t center);
    std::optional<point_t> find_pattern(const surface_t& frame, const rect_t& area);
    std::optional<point_t> follow_pattern(const surface_t& frame); // its displacement

    uint32_t pattern_hash_ = 0;
    point_t pattern_center_;
    bool is_following_ = false;
    uint64_t last_moved_ms_ = 0;
    std::vector<uint32_t> window_hashes_;
};

} // namespace app
