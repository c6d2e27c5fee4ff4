#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes/blob.h"
#include "base/names.h"
#include "display/block_map.h"
#include "display/pixel_mode.h"
#include "protocol/peer/records.h"

// What the two ends of a coded picture agree about.
//
// A picture is cut into tiles of 64x64 pixels, and each tile into 16 blocks. A mask has a bit for each of
// them, row after row:
//
//      0  1  2  3        mask & 1 << 5: the second block of the second row
//      4  5  6  7
//      8  9 10 11
//     12 13 14 15
//
// Both ends keep the luma and chroma samples of tiles that they have seen, each under a number that the coder
// gives. A tile travels as one of these:
//
//   - two numbers, when the other end knows its samples
//   - changed blocks, on top of what the tile was before, and a number for the result
//   - blocks that have moved, as when a page scrolls: they are copied from the picture before
//   - VP8, when it changes as often as a video does
//
// The tiles of a frame come in batches, which are coded and decoded side by side. Numbers given in a frame
// hold from the next one on.

namespace peer {

struct tile_t {
    enum flags_t : uint8_t { is_vp8 = 1, luma_is_known = 2, chroma_is_known = 4 };

    uint16_t column = 0;
    uint16_t row = 0;
    uint8_t flags = 0;
    uint16_t luma_id = 0;
    uint16_t chroma_id = 0;
    // Blocks in both masks have moved by the batch's second displacement, those in `moved` alone by its
    // first.
    uint16_t moved = 0;
    uint16_t changed = 0xFFFF;

    // Whether everything about it is in the numbers or in VP8, so that it is drawn whole.
    bool has_masks() const {
        constexpr uint8_t both = luma_is_known | chroma_is_known;
        return !(flags & is_vp8) && (flags & both) != both;
    }
    uint16_t carried() const { return static_cast<uint16_t>(changed & ~moved); } // blocks that travel
};

struct batch_t : record_class_t<batch_t, 11, 3> {
    uint8_t number = 0; // of the frame in the screen's stream
    uint8_t count = 1;  // the batches of the frame
    uint8_t monitor = 0;
    uint8_t index = 0; // each index has compressed streams of its own, from frame to frame
    app::pixel_mode_t mode;
    std::vector<app::point_t> displacements; // two at the most
    std::vector<tile_t> tiles;
    blob_t luma;
    blob_t chroma;
    blob_t vp8;

    void fields(record_io_t& io) override;
    uint8_t* sub_id_field() override { return &number; }
};

} // namespace peer

namespace app {

constexpr int32_t max_picture_side = 16384;
constexpr uint32_t max_batches = 8;

// The samples of some tiles can't be told exactly, since blocks in them have moved. They get this number, to
// which nobody refers.
constexpr uint16_t spare_id = 0xFFFF;

// How the samples of a tile lie in memory: row after row, those of 9 bits in two bytes, lowest first.
struct plane_shape_t {
    uint32_t row_bytes;
    uint32_t rows;

    constexpr uint32_t size() const { return row_bytes * rows; }
};
constexpr plane_shape_t luma_shape = {64, 64};
constexpr plane_shape_t chroma_shape(subsampling_t subsampling) { // of each of the two planes
    return subsampling == subsampling_t::yuv444 ? plane_shape_t{128, 64} : plane_shape_t{32, 32};
}
constexpr uint32_t chroma_size(subsampling_t subsampling) { // Cg, then Co
    return 2 * chroma_shape(subsampling).size();
}

// The blocks of a plane as they travel: the first row of each block in a row of blocks, then the second ones,
// and so on. take_blocks() returns how many bytes that is.
uint32_t take_blocks(const uint8_t* plane, plane_shape_t shape, uint16_t blocks, uint8_t* out);
void put_blocks(const uint8_t* in, plane_shape_t shape, uint16_t blocks, uint8_t* plane);

// Between a tile of a picture and its samples. Beyond the picture's edge, its last pixels are repeated. The
// picture has any format with kernels.
void pixels_to_planes(const surface_t& picture, uint32_t column, uint32_t row, const pixel_mode_t& mode,
                      uint8_t* luma, uint8_t* chroma);
void planes_to_pixels(const uint8_t* luma, const uint8_t* chroma, const pixel_mode_t& mode, uint16_t blocks,
                      surface_t& picture, uint32_t column, uint32_t row);

} // namespace app
