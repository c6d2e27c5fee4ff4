/*
 * Converts rows of 4-byte pixels to YCoCg samples and back, one value at a time. In 4:2:0 a pair
 * of Cg and Co serves 2 by 2 pixels; in 4:4:4 each pixel has its own. The templates are
 * instantiated for both formats and gathered in a table, which callers use through pixel_kernels
 * until pixel_kernels_init() puts a faster set in its place.
 */
#include "display/pixel_kernels.h"

#include <algorithm>
#include <cstring>

#include "base/errors/log.h"
#include "base/names.h"
#include "base/system/platform.h"

namespace app {

namespace {

struct rgb_t {
    int r;
    int g;
    int b;
};

// Any format but x8r8g8b8 is read with red first.
template <pixel_format_t format>
rgb_t read_pixel(const uint8_t* p) {
    return format == pixel_format_t::x8r8g8b8 ? rgb_t{p[2], p[1], p[0]} : rgb_t{p[0], p[1], p[2]};
}

template <pixel_format_t format>
void write_pixel(uint8_t* p, rgb_t c) {
    // Needed because coarse samples can lead to colours outside 0 to 255. The fourth byte of the
    // pixel becomes 0.
    const auto limit = [](int v) { return std::clamp(v, 0, 255); };
    const int r = limit(c.r), g = limit(c.g), b = limit(c.b);
    const auto word = static_cast<uint32_t>(format == pixel_format_t::x8r8g8b8 ? r << 16 | g << 8 | b
                                                                               : b << 16 | g << 8 | r);
    std::memcpy(p, &word, sizeof(word));
}

int expand(int code, sample_expansion_t by) {
    // The product is cut to 16 bits before the shift. A multiplier of 85 without a shift takes
    // code 3 to 255.
    return static_cast<uint16_t>(code * by.multiplier) >> by.shift;
}

template <pixel_format_t format>
void to_ycocg420(const uint8_t* pixels0, const uint8_t* pixels1, uint8_t* luma0, uint8_t* luma1, uint16_t* cg,
                 uint16_t* co, uint32_t luma_shift, uint32_t chroma_shift, uint32_t count) {
    for (uint32_t x = 0; x < count * 4; x += 2) {
        int sum_cg = 0;
        int sum_co = 0;
        const auto take = [&](const uint8_t* pixels, uint8_t* luma, uint32_t at) {
            const rgb_t c = read_pixel<format>(pixels + at * bytes_per_pixel(format));
            const int t = (c.r + c.b) >> 1;
            luma[at] = static_cast<uint8_t>((c.g + t) >> (luma_shift + 1));
            sum_cg += c.g - t;
            sum_co += c.r - c.b;
        };
        take(pixels0, luma0, x);
        take(pixels0, luma0, x + 1);
        take(pixels1, luma1, x);
        take(pixels1, luma1, x + 1);
        // Four differences add up to -1020 to 1020, so 1024 makes the sum positive. The shift by 2
        // takes the mean; with a chroma shift of 1, 1020 gives 2044 >> 3 = 255.
        cg[x / 2] = static_cast<uint16_t>((sum_cg + 1024) >> (chroma_shift + 2));
        co[x / 2] = static_cast<uint16_t>((sum_co + 1024) >> (chroma_shift + 2));
    }
}

// Without shifts this can be undone exactly.
template <pixel_format_t format>
void to_ycocg444(const uint8_t* pixels, uint8_t* luma, uint16_t* cg, uint16_t* co, uint32_t luma_shift,
                 uint32_t chroma_shift, uint32_t count) {
    for (uint32_t x = 0; x < count * 4; ++x) {
        const rgb_t c = read_pixel<format>(pixels + x * bytes_per_pixel(format));
        // Each step can be undone from its results, even where >> 1 drops a bit. Pure blue gives
        // orange = -255, t = 127, green = -127 and luma = 63. Adding 255 makes both differences 0
        // to 510, which fits 9 bits.
        const int orange = c.r - c.b;
        const int t = c.b + (orange >> 1);
        const int green = c.g - t;
        luma[x] = static_cast<uint8_t>((t + (green >> 1)) >> luma_shift);
        cg[x] = static_cast<uint16_t>((green + 255) >> chroma_shift);
        co[x] = static_cast<uint16_t>((orange + 255) >> chroma_shift);
    }
}

template <pixel_format_t format>
void from_ycocg420(const uint8_t* luma0, const uint8_t* luma1, const uint16_t* cg, const uint16_t* co,
                   uint8_t* pixels0, uint8_t* pixels1, sample_expansion_t luma_expansion,
                   sample_expansion_t chroma_expansion, uint32_t count) {
    for (uint32_t x = 0; x < count * 4; ++x) {
        // The offset of 256 is the zero point of the coder's 1024 after its shift by 2. Halved,
        // the values are distances from luma: g = y + green, and r and b lie at y - green, plus
        // and minus orange.
        const int green = (expand(cg[x / 2], chroma_expansion) - 256) >> 1;
        const int orange = (expand(co[x / 2], chroma_expansion) - 256) >> 1;
        const auto put = [&](uint8_t code, uint8_t* pixels) {
            const int y = expand(code, luma_expansion);
            write_pixel<format>(pixels + x * bytes_per_pixel(format),
                                {y - green + orange, y + green, y - green - orange});
        };
        put(luma0[x], pixels0);
        put(luma1[x], pixels1);
    }
}

template <pixel_format_t format>
void from_ycocg444(const uint8_t* luma, const uint16_t* cg, const uint16_t* co, uint8_t* pixels,
                   sample_expansion_t luma_expansion, sample_expansion_t chroma_expansion, uint32_t count) {
    for (uint32_t x = 0; x < count * 4; ++x) {
        // Takes the steps of to_ycocg444 back in reverse order, with the same >> 1, so that the
        // rounding cancels.
        const int green = expand(cg[x], chroma_expansion) - 255;
        const int orange = expand(co[x], chroma_expansion) - 255;
        const int t = expand(luma[x], luma_expansion) - (green >> 1);
        const int b = t - (orange >> 1);
        write_pixel<format>(pixels + x * bytes_per_pixel(format), {b + orange, green + t, b});
    }
}

using enum pixel_format_t;
// In each pair x8r8g8b8 comes first, as the constructor of kernels_by_format_t expects.
constexpr pixel_kernels_t scalar_kernels = {
    {to_ycocg420<x8r8g8b8>, to_ycocg420<x8b8g8r8>},
    {to_ycocg444<x8r8g8b8>, to_ycocg444<x8b8g8r8>},
    {from_ycocg420<x8r8g8b8>, from_ycocg420<x8b8g8r8>},
    {from_ycocg444<x8r8g8b8>, from_ycocg444<x8b8g8r8>},
};

} // namespace

const pixel_kernels_t pixel_kernels_scalar = scalar_kernels;
// constinit makes this valid before any dynamic initialisation runs, so early callers find working
// kernels.
constinit pixel_kernels_t pixel_kernels = scalar_kernels;

void pixel_kernels_init() {
    const bool has_avx2 = cpu_has_avx2();
    pixel_kernels = has_avx2 ? pixel_kernels_avx2 : pixel_kernels_sse2; // which all of these processors have
    log_write_l6(log_source_t("pixel kernels"), "using %s", has_avx2 ? "AVX2" : "SSE2");
}

} // namespace app
