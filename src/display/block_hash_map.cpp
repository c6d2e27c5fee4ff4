#include "display/block_hash_map.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/containers/hash_table.h"
#include "base/errors/exception.h"

namespace app {

block_map_t block_hash_map_t::update(const surface_t& frame, const block_map_t* damage) {
    constexpr size_t pixel_bytes = 4;
    if (!frame.has_pixels() || bytes_per_pixel(frame.format()) != pixel_bytes)
        throw invalid_argument_exception_t("frame");
    if (damage && damage->size() != frame.size())
        throw invalid_argument_exception_t("damage");

    block_map_t changed(frame.size());
    const bool is_new = hashes_.empty() || frame.size() != size_ || frame.format() != format_;
    if (is_new) {
        size_ = frame.size();
        format_ = frame.format();
        hashes_.assign(changed.marks().size(), 0);
        changed.fill();
    }
    alignas(64) std::array<uint32_t, block_size * block_size> block; // its colours alone
    for (uint32_t row = 0; row < changed.rows(); ++row) {
        const auto top = static_cast<int32_t>(row) * block_size;
        const int32_t height = std::min(block_size, frame.height() - top);
        for (uint32_t column = 0; column < changed.columns(); ++column) {
            if (!is_new && damage && !damage->row(row)[column])
                continue;
            const auto left = static_cast<int32_t>(column) * block_size;
            const auto width = static_cast<size_t>(std::min(block_size, frame.width() - left));
            const size_t count = width * static_cast<size_t>(height);
            uint32_t* end = block.data();
            const uint8_t* pixels = frame.pixel(left, top);
            for (int32_t y = 0; y < height; ++y, pixels += frame.stride(), end += width)
                std::memcpy(end, pixels, width * pixel_bytes);
            for (size_t i = 0; i < count; ++i)
                block[i] &= color_bits;
            uint64_t& hash = hashes_[size_t{row} * changed.columns() + column];
            const uint64_t hash_now = hash_bytes(block.data(), count * pixel_bytes);
            if (hash != hash_now)
                changed.row(row)[column] = 255;
            hash = hash_now;
        }
    }
    return changed;
}

} // namespace app
