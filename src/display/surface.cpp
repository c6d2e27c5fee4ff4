/*
 * Gives a picture its pixel memory, copies between pictures and hashes them. A surface holds a
 * bare address and beside it a counted owner that keeps this address valid. Whole pictures and
 * marked blocks are both copied through copy_rect(), which does all the cutting at the edges, so
 * its callers may pass rectangles that reach too far.
 */
#include "display/surface.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "base/bytes/blob.h"
#include "base/bytes/xxh32.h"
#include "base/errors/exception.h"
#include "display/block_map.h"

namespace app {

namespace {

struct pixel_block_t : ref_object_t {
    explicit pixel_block_t(uint32_t size) : bytes(blob_alloc(size)) {}
    blob_t bytes;
};

} // namespace

surface_t::surface_t(extent_t size, pixel_format_t format) : size_(size), format_(format) {
    if (size.width < 0 || size.height < 0)
        throw invalid_argument_exception_t("size");
    // Counted in 64 bits. A stride beyond 32 bits is refused before it is multiplied, because
    // 2147483647 pixels squared at 4 bytes each would overflow even these.
    const int64_t stride = offset_of(size.width);
    const int64_t bytes = stride <= std::numeric_limits<int32_t>::max() ? stride * size.height
                                                                        : std::numeric_limits<int64_t>::max();
    if (bytes > std::numeric_limits<uint32_t>::max())
        throw out_of_memory_exception_t();
    stride_ = static_cast<int32_t>(stride);
    const auto block = make_ref<pixel_block_t>(static_cast<uint32_t>(bytes));
    pixels_ = block->bytes.writable();
    owner_ = block;
}

// Takes the memory as it is, without a check. With a null owner, the caller has to keep it alive.
surface_t::surface_t(extent_t size, pixel_format_t format, int32_t stride, uint8_t* pixels,
                     ref_ptr<ref_object_t> owner)
    : size_(size), format_(format), stride_(stride), pixels_(pixels), owner_(std::move(owner)) {}

void surface_t::copy_pixels(const surface_t& from) {
    if (size_ == from.size_)
        copy_rect(from, rect_t(size_));
}

void surface_t::copy_rect(const surface_t& from, const rect_t& rect, point_t to) {
    if (format_ != from.format_ || !has_pixels() || !from.has_pixels())
        return;
    // Cut twice, first at the source and then, moved, at the target. {3, 5, 20, 17} to (-6, -9)
    // becomes {-6, -9, 11, 3} and then {0, 0, 11, 3}, read from (9, 14) on.
    const point_t way = to - rect.top_left();
    rect_t inside;
    rect_t target;
    if (!rect_intersect(rect, rect_t(from.size_), &inside))
        return;
    inside.offset_point(way);
    if (!rect_intersect(inside, rect_t(size_), &target))
        return;
    // Rows go from top to bottom through memcpy, so source and target must not overlap in the same
    // memory.
    const auto length = static_cast<size_t>(offset_of(target.width()));
    for (int32_t y = target.top; y < target.bottom; ++y)
        std::memcpy(pixel(target.left, y), from.pixel(target.left - way.x, y - way.y), length);
}

void surface_t::copy_blocks(const surface_t& from, const block_map_t& blocks) {
    const auto columns = static_cast<int32_t>(blocks.columns());
    for (int32_t y = 0; y < static_cast<int32_t>(blocks.rows()); ++y) {
        if (!blocks.is_row_marked(static_cast<uint32_t>(y)))
            continue;
        const uint8_t* marks = blocks.row(static_cast<uint32_t>(y));
        for (int32_t x = 0; x < columns; ++x) {
            // Neighbours are copied as one rectangle: marks 0 1 1 0 give one copy from x = 16 to
            // 48. The loop's own step then passes the unmarked block that ended the run.
            const int32_t first = x;
            while (x < columns && marks[x])
                ++x;
            if (first < x)
                copy_rect(from, {first * block_size, y * block_size, x * block_size, (y + 1) * block_size});
        }
    }
}

uint32_t surface_t::hash() const {
    xxh32_t hash(19);
    // Row by row, to leave out the padding. Without pixels the result is the hash of no bytes.
    for (int32_t y = 0; has_pixels() && y < size_.height; ++y)
        hash.update({row(y), static_cast<size_t>(offset_of(size_.width))});
    return hash.value();
}

} // namespace app
