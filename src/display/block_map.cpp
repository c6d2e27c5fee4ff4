#include "display/block_map.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "base/errors/exception.h"

namespace app {

namespace {

constexpr uint8_t marked_byte = 255;

uint32_t blocks_in(int32_t pixels) {
    return static_cast<uint32_t>((int64_t{pixels} + block_size - 1) / block_size);
}

// The blocks of the tiles from `first` to `last`, both in pixels: the first, and the one behind the last.
std::pair<uint32_t, uint32_t> blocks_of_tiles(int64_t first, int64_t last, uint32_t count) {
    constexpr int64_t per_tile = tile_size / block_size;
    const auto limit = [&](int64_t block) {
        return static_cast<uint32_t>(std::clamp<int64_t>(block, 0, count));
    };
    return {limit(first / tile_size * per_tile), limit(last < 0 ? 0 : (last / tile_size + 1) * per_tile)};
}

} // namespace

block_map_t::block_map_t(extent_t size)
    : size_(size), columns_(blocks_in(size.width)), rows_(blocks_in(size.height)),
      marks_(size_t{columns_} * rows_) {}

bool block_map_t::is_row_marked(uint32_t y) const {
    return std::any_of(row(y), row(y) + columns_, [](uint8_t mark) { return mark != 0; });
}

bool block_map_t::is_marked() const {
    return std::any_of(marks_.begin(), marks_.end(), [](uint8_t mark) { return mark != 0; });
}

void block_map_t::clear() {
    std::fill(marks_.begin(), marks_.end(), uint8_t{0});
}

void block_map_t::fill() {
    std::fill(marks_.begin(), marks_.end(), marked_byte);
}

void block_map_t::mark_rect(const rect_t& rect) {
    if (rect.is_empty())
        return;
    // Some programs draw a little beyond what they report.
    constexpr int64_t margin = 2;
    const auto [left, right] = blocks_of_tiles(rect.left - margin, rect.right - 1 + margin, columns_);
    const auto [top, bottom] = blocks_of_tiles(rect.top - margin, rect.bottom - 1 + margin, rows_);
    for (uint32_t y = top; y < bottom; ++y)
        std::fill(row(y) + left, row(y) + std::max(left, right), marked_byte);
}

bool block_map_t::merge(const block_map_t& other) {
    if (columns_ != other.columns_ || rows_ != other.rows_)
        return false;
    for (size_t i = 0; i < marks_.size(); ++i)
        marks_[i] = marks_[i] | other.marks_[i] ? marked_byte : 0;
    return true;
}

static bool equal_rows(const uint8_t* a, const uint8_t* b) { // of a block, in their colours
    std::array<uint32_t, block_size> pixels_a;
    std::array<uint32_t, block_size> pixels_b;
    std::memcpy(pixels_a.data(), a, sizeof(pixels_a));
    std::memcpy(pixels_b.data(), b, sizeof(pixels_b));
    uint32_t difference = 0;
    for (size_t x = 0; x < pixels_a.size(); ++x)
        difference |= pixels_a[x] ^ pixels_b[x];
    return (difference & color_bits) == 0;
}

block_map_t moved_blocks(const block_map_t& marked, const surface_t& previous, const surface_t& next,
                         point_t displacement) {
    if (!previous.has_shape_of(next) || next.size() != marked.size() || bytes_per_pixel(next.format()) != 4)
        throw invalid_argument_exception_t("surface");
    block_map_t moved(marked.size());
    const rect_t picture(next.size());
    for (uint32_t row = 0; row < marked.rows(); ++row) {
        for (uint32_t column = 0; column < marked.columns(); ++column) {
            if (!marked.row(row)[column])
                continue;
            const rect_t block(
                point_t{static_cast<int32_t>(column) * block_size, static_cast<int32_t>(row) * block_size},
                extent_t{block_size, block_size});
            rect_t source = block;
            source.offset_point(-displacement);
            if (!picture.contains_rect(block) || !picture.contains_rect(source))
                continue;
            int32_t y = 0;
            while (y < block_size && equal_rows(next.pixel(block.left, block.top + y),
                                                previous.pixel(source.left, source.top + y)))
                ++y;
            moved.row(row)[column] = y == block_size ? marked_byte : 0;
        }
    }
    return moved;
}

} // namespace app
