#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/names.h"
#include "base/system/geometry.h"
#include "display/surface.h"

namespace app {

// A picture is looked at in blocks of 16x16 pixels, and coded in tiles of 64x64. Those at the right and
// bottom edges may be smaller.
constexpr int32_t block_size = 16;
constexpr int32_t tile_size = 64;

// A mark for each block of a picture: not 0 where something is true of it, such as that it has changed.
class block_map_t {
public:
    explicit block_map_t(extent_t size = {}); // in pixels; no block is marked

    extent_t size() const { return size_; }
    uint32_t columns() const { return columns_; }
    uint32_t rows() const { return rows_; }

    uint8_t* row(uint32_t y) { return marks_.data() + size_t{y} * columns_; }
    const uint8_t* row(uint32_t y) const { return marks_.data() + size_t{y} * columns_; }
    std::span<const uint8_t> marks() const { return marks_; } // row after row
    bool is_row_marked(uint32_t y) const;                     // any block of it
    bool is_marked() const;                                   // any block at all

    void clear();
    void fill();
    // Marks each tile that the rectangle touches or comes within 2 pixels of.
    void mark_rect(const rect_t& rect);
    // Marks what the other has marked. Where that has other columns or rows, nothing changes.
    void merge(const block_map_t& other);

private:
    extent_t size_;
    uint32_t columns_;
    uint32_t rows_;
    std::vector<uint8_t> marks_;
};

// The marked blocks as few rectangles: many small uploads take several times as long as one.
std::vector<rect_t> marked_rects(block_map_t blocks);

// The blocks of `next` with other pixels than `previous`, or all of them where that has another size or
// format. Looks only at those marked in `damage`, where that is given. A picture has 4 bytes a pixel.
block_map_t changed_blocks(const surface_t& previous, const surface_t& next,
                           const block_map_t* damage = nullptr);

// The marked blocks of `next` whose pixels stood `displacement` away in `previous`, pixel by pixel: who has
// the previous picture gets them by copying. Only whole blocks, from inside the picture.
block_map_t moved_blocks(const block_map_t& marked, const surface_t& previous, const surface_t& next,
                         point_t displacement);

} // namespace app
