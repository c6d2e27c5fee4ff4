#include "display/block_map.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

#include "base/errors/exception.h"

namespace app {

namespace {

constexpr uint8_t marked_byte = 255;
constexpr size_t block_bytes = size_t{block_size} * 4; // of a row of its pixels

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

// Without an early end, the compiler looks at many marks at once: few are set in most maps.
static bool is_any_set(std::span<const uint8_t> marks) {
    uint8_t all = 0;
    for (const uint8_t mark : marks)
        all |= mark;
    return all != 0;
}

bool block_map_t::is_row_marked(uint32_t y) const {
    return is_any_set({row(y), columns_});
}

bool block_map_t::is_marked() const {
    return is_any_set(marks_);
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

void block_map_t::merge(const block_map_t& other) {
    if (columns_ != other.columns_ || rows_ != other.rows_)
        return;
    std::transform(marks_.begin(),
                   marks_.end(),
                   other.marks_.begin(),
                   marks_.begin(),
                   [](uint8_t a, uint8_t b) -> uint8_t { return a | b ? marked_byte : 0; });
}

// In their colours: the fourth byte of a pixel changes when a program draws the same again by other means.
static bool equal_pixels(const uint8_t* a, const uint8_t* b, size_t count) {
    if (std::memcmp(a, b, 4 * count) == 0) // mostly, and quicker than what follows
        return true;
    uint32_t difference = 0;
    for (size_t i = 0; i < count; ++i) {
        uint32_t pixel_a = 0;
        uint32_t pixel_b = 0;
        std::memcpy(&pixel_a, a + 4 * i, sizeof(pixel_a));
        std::memcpy(&pixel_b, b + 4 * i, sizeof(pixel_b));
        difference |= pixel_a ^ pixel_b;
    }
    return (difference & color_bits) == 0;
}

block_map_t changed_blocks(const surface_t& previous, const surface_t& next, const block_map_t* damage) {
    if (!next.has_pixels() || bytes_per_pixel(next.format()) != 4)
        throw invalid_argument_exception_t("next");
    if (damage && damage->size() != next.size())
        throw invalid_argument_exception_t("damage");
    block_map_t changed(next.size());
    if (!previous.has_shape_of(next)) {
        changed.fill();
        return changed;
    }
    const auto whole_columns = static_cast<uint32_t>(next.width() / block_size);
    const auto last_width = static_cast<size_t>(next.width() % block_size);
    for (int32_t y = 0; y < next.height(); ++y) {
        const auto row = static_cast<uint32_t>(y / block_size);
        const uint8_t* damaged = damage ? damage->row(row) : nullptr;
        if (damage && y % block_size == 0 && !damage->is_row_marked(row)) {
            y += block_size - 1;
            continue;
        }
        uint8_t* marks = changed.row(row); // a block is done at its first other row
        const uint8_t* a = previous.row(y);
        const uint8_t* b = next.row(y);
        for (uint32_t column = 0; column < changed.columns(); ++column, a += block_bytes, b += block_bytes) {
            if (marks[column] || (damaged && !damaged[column]))
                continue;
            const bool is_equal = equal_pixels(a, b, column < whole_columns ? block_size : last_width);
            marks[column] = is_equal ? 0 : marked_byte;
        }
    }
    return changed;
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
            while (y < block_size && equal_pixels(next.pixel(block.left, block.top + y),
                                                  previous.pixel(source.left, source.top + y),
                                                  block_size))
                ++y;
            moved.row(row)[column] = y == block_size ? marked_byte : 0;
        }
    }
    return moved;
}

std::vector<rect_t> marked_rects(block_map_t blocks) {
    std::vector<rect_t> rects;
    for (uint32_t top = 0; top < blocks.rows(); ++top) {
        uint8_t* const row = blocks.row(top);
        uint8_t* const end = row + blocks.columns();
        for (uint8_t *left = row, *right = row; (left = std::find_if(right, end, std::identity())) != end;) {
            right = std::find(left, end, 0);
            uint32_t bottom = top + 1;
            for (; bottom < blocks.rows(); ++bottom) { // as far down as it is marked from left to right
                uint8_t* const below = blocks.row(bottom);
                uint8_t* const first = below + (left - row);
                uint8_t* const last = below + (right - row);
                if (std::find(first, last, 0) != last)
                    break;
                std::fill(first, last, 0);
            }
            const auto edge = [](auto block, int32_t limit) {
                return std::min(static_cast<int32_t>(block) * block_size, limit);
            };
            const extent_t size = blocks.size();
            rects.emplace_back(edge(left - row, size.width),
                               edge(top, size.height),
                               edge(right - row, size.width),
                               edge(bottom, size.height));
        }
    }
    return rects;
}

} // namespace app
