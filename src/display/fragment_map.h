#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "display/tile_coding.h"

namespace app {

// For who works on the coding of pictures: what a frame has brought for each tile. The luma's rows come
// first, then those of the chroma.
struct fragment_map_t {
    enum cell_t : uint8_t {
        known, // the viewer had kept it
        video, // VP8
        some_blocks,
        all_blocks,
        nothing,
    };

    fragment_map_t(extent_t picture, std::span<const ref_ptr<peer::batch_t>> frame);

    uint32_t columns, rows; // twice as many rows as the picture has tiles
    std::vector<cell_t> cells;
};

} // namespace app
