/*
 * Turns a quality level into the bits kept for luma and chroma, and finds the multiplier and shift
 * that stretch such shortened samples to the full range again. The expansion tables are indexed by
 * the shifts that the encoding kernels apply, so both directions follow from the same two bit
 * counts. The lookups don't check their index: bit counts from outside have to pass is_valid()
 * first.
 */
#include "display/pixel_mode.h"

#include <algorithm>
#include <array>

#include "base/text/format.h"

namespace app {

namespace {

//                                         level 0  1  2  3  4  5  6  7  8  9
constexpr std::array<uint8_t, 10> luma_bits = {2, 3, 3, 4, 5, 5, 6, 6, 7, 8};
constexpr std::array<uint8_t, 10> bits_at_420 = {4, 4, 5, 5, 5, 6, 6, 7, 7, 8};
constexpr std::array<uint8_t, 10> bits_at_444 = {4, 4, 5, 5, 6, 6, 7, 7, 8, 9};

// By the bits that a sample has lost. The largest luma value becomes 255, the largest chroma value 510 or
// 511.
constexpr std::array<sample_expansion_t, 7> luma_expansions = {
    {{128, 7}, {258, 7}, {520, 7}, {1056, 7}, {2176, 7}, {2336, 6}, {5440, 6}}};
constexpr std::array<sample_expansion_t, 6> expansions_at_420 = {
    {{1, 0}, {257, 7}, {258, 6}, {520, 6}, {1056, 6}, {2184, 6}}}; // it never keeps all 9
constexpr std::array<sample_expansion_t, 6> expansions_at_444 = {
    {{1, 0}, {2, 0}, {515, 7}, {519, 6}, {527, 5}, {136, 2}}};

} // namespace

// The level is limited before it is narrowed, so 256 becomes 9 and not 0. The bit counts read
// level_, which therefore has to be declared before them.
pixel_mode_t::pixel_mode_t(uint32_t level, subsampling_t subsampling)
    : subsampling_(subsampling), level_(static_cast<uint8_t>(std::min(level, 9u))), ybits_(luma_bits[level_]),
      cbits_((subsampling == subsampling_t::yuv444 ? bits_at_444 : bits_at_420)[level_]) {}

pixel_mode_t::pixel_mode_t(subsampling_t subsampling, uint8_t ybits, uint8_t cbits)
    : subsampling_(subsampling), level_(255), ybits_(ybits), cbits_(cbits) {}

bool pixel_mode_t::is_valid() const {
    const bool is_444 = subsampling_ == subsampling_t::yuv444;
    return (is_444 || subsampling_ == subsampling_t::yuv420) && ybits_ >= 2 && ybits_ <= 8 && cbits_ >= 4 &&
           cbits_ <= (is_444 ? 9 : 8);
}

sample_expansion_t pixel_mode_t::luma_expansion() const {
    // 2 to 8 bits give the indices 6 to 0. With 9 bits the unsigned subtraction would wrap far
    // beyond the table.
    return luma_expansions[luma_shift()];
}

sample_expansion_t pixel_mode_t::chroma_expansion() const {
    return (subsampling_ == subsampling_t::yuv444 ? expansions_at_444 : expansions_at_420)[chroma_shift()];
}

string_t pixel_mode_t::to_string() const {
    const char* name = subsampling_ == subsampling_t::yuv420   ? "420"
                       : subsampling_ == subsampling_t::yuv444 ? "444"
                                                               : "ERROR";
    return string_format("quality(subsampling=%s, ybits=%u, cbits=%u)", name, ybits_, cbits_);
}

} // namespace app
