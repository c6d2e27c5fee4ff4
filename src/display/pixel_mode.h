#pragma once

#include <cstdint>

#include "base/names.h"
#include "base/text/string.h"
#include "display/pixel_kernels.h"

namespace app {

enum class subsampling_t : uint32_t {
    yuv420, // one chroma sample for 2x2 pixels
    yuv444, // one for each
};

// The precision at which pictures are coded: how many bits each luma and chroma sample keeps.
class pixel_mode_t {
public:
    explicit pixel_mode_t(uint32_t level = 7, subsampling_t subsampling = subsampling_t::yuv420); // 0 to 9
    pixel_mode_t(subsampling_t subsampling, uint8_t ybits, uint8_t cbits); // as another computer gave them

    // Ask before anything else where the numbers come from outside.
    bool is_valid() const;

    subsampling_t subsampling() const { return subsampling_; }
    uint8_t level() const { return level_; } // 255 where only the bits are known
    uint8_t ybits() const { return ybits_; } // 2 to 8
    uint8_t cbits() const { return cbits_; } // 4 to 8, and 9 at 4:4:4

    // What the pixel kernels take.
    uint32_t luma_shift() const { return 8u - ybits_; }
    uint32_t chroma_shift() const { return 9u - cbits_; }
    sample_expansion_t luma_expansion() const;
    sample_expansion_t chroma_expansion() const;

    string_t to_string() const; // "quality(subsampling=420, ybits=6, cbits=7)"

    friend bool operator==(const pixel_mode_t& a, const pixel_mode_t& b) { // whatever the levels
        return a.subsampling_ == b.subsampling_ && a.ybits_ == b.ybits_ && a.cbits_ == b.cbits_;
    }

private:
    subsampling_t subsampling_;
    uint8_t level_;
    uint8_t ybits_;
    uint8_t cbits_;
};

} // namespace app
