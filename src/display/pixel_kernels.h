#pragma once

#include <array>
#include <cstdint>

#include "display/pixel_format.h"

namespace app {

// The inner loops of the picture's coding: rows of pixels into YCoCg samples and back.
//
//   if (const auto convert = pixel_kernels.to_ycocg444[surface.format()])
//       convert(surface.row(y), luma, cg, co, mode.luma_shift(), mode.chroma_shift(), width / 4);
//
// `count` is in groups of 4 pixels: a call reads and writes 4 * count pixels of each row and nothing beyond.
// Rows may have any alignment and must not overlap. Chroma samples have up to 9 bits.

// How a sample of few bits becomes one of full range: value * multiplier >> shift, in 16 bits.
struct sample_expansion_t {
    uint16_t multiplier = 1;
    uint8_t shift = 0;
};

using to_ycocg420_t = void (*)(const uint8_t* pixels0, const uint8_t* pixels1, uint8_t* luma0, uint8_t* luma1,
                               uint16_t* cg, uint16_t* co, uint32_t luma_shift, uint32_t chroma_shift,
                               uint32_t count); // two rows of pixels give one row of chroma
using to_ycocg444_t = void (*)(const uint8_t* pixels, uint8_t* luma, uint16_t* cg, uint16_t* co,
                               uint32_t luma_shift, uint32_t chroma_shift, uint32_t count);
using from_ycocg420_t = void (*)(const uint8_t* luma0, const uint8_t* luma1, const uint16_t* cg,
                                 const uint16_t* co, uint8_t* pixels0, uint8_t* pixels1,
                                 sample_expansion_t luma_expansion, sample_expansion_t chroma_expansion,
                                 uint32_t count);
using from_ycocg444_t = void (*)(const uint8_t* luma, const uint16_t* cg, const uint16_t* co, uint8_t* pixels,
                                 sample_expansion_t luma_expansion, sample_expansion_t chroma_expansion,
                                 uint32_t count);

// One kernel for each format of 4 bytes a pixel; none for others.
template <class Kernel>
class kernels_by_format_t {
public:
    constexpr kernels_by_format_t(Kernel x8r8g8b8, Kernel x8b8g8r8) : kernels_{nullptr, x8r8g8b8, x8b8g8r8} {}
    constexpr Kernel operator[](pixel_format_t format) const {
        const auto index = static_cast<uint32_t>(format);
        return index < kernels_.size() ? kernels_[index] : nullptr;
    }

private:
    std::array<Kernel, 3> kernels_;
};

struct pixel_kernels_t {
    kernels_by_format_t<to_ycocg420_t> to_ycocg420;
    kernels_by_format_t<to_ycocg444_t> to_ycocg444;
    kernels_by_format_t<from_ycocg420_t> from_ycocg420;
    kernels_by_format_t<from_ycocg444_t> from_ycocg444;
};

// The scalar kernels are the truth: the faster ones give the same for every input.
extern const pixel_kernels_t pixel_kernels_scalar;
extern const pixel_kernels_t pixel_kernels_sse2;
extern const pixel_kernels_t pixel_kernels_avx2; // for processors that have it

extern pixel_kernels_t pixel_kernels; // the scalar ones until the start of the program has chosen
void pixel_kernels_init();            // takes the processor's fastest, before other threads start

} // namespace app
