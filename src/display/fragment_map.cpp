/*
 * Sorts each tile of a frame by what its record brought, separately for luma and chroma. Tiles
 * that no batch mentions stay at nothing, and a later record for the same tile replaces an earlier
 * one.
 */
#include "display/fragment_map.h"

namespace app {

fragment_map_t::fragment_map_t(extent_t picture, std::span<const ref_ptr<peer::batch_t>> frame)
    : columns((static_cast<uint32_t>(picture.width) + 63) / 64),
      rows((static_cast<uint32_t>(picture.height) + 63) / 64 * 2), cells(columns * rows, nothing) {
    using enum peer::tile_t::flags_t;
    for (const auto& batch : frame) {
        for (const peer::tile_t& tile : batch->tiles) {
            if (tile.column >= columns || tile.row >= rows / 2)
                continue;
            // The first match wins, so a VP8 tile is video in both halves, whatever its other
            // flags say.
            const auto cell = [&](peer::tile_t::flags_t is_known) {
                return tile.flags & is_vp8            ? video
                       : tile.flags & is_known        ? known
                       : tile.carried() == 0          ? nothing
                       : tile.carried() == UINT16_MAX ? all_blocks
                                                      : some_blocks;
            };
            cells[tile.row * columns + tile.column] = cell(luma_is_known);
            // A picture of 1080 rows has 17 rows of tiles, so the chroma of row 2 is in row 19.
            cells[(tile.row + rows / 2) * columns + tile.column] = cell(chroma_is_known);
        }
    }
}

} // namespace app
