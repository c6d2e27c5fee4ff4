// The kernels for SSE2 and, where the file that includes this one is compiled for it, AVX2. They are written
// once, for vectors of 16-bit numbers, one for each pixel. What differs is how these get in and out of
// memory: an AVX2 vector is two lanes of 128 bits, and most instructions that move bytes work within a lane.
#pragma once

#include <immintrin.h>

#include <cstring>
#include <type_traits>

#include "display/pixel_kernels.h"

namespace app {

namespace {

#ifdef KELVANE_WITH_AVX2
using vector_t = __m256i;
#define KELVANE_VECTOR(operation) _mm256_##operation
#else
using vector_t = __m128i;
#define KELVANE_VECTOR(operation) _mm_##operation
#endif
using s16_t = int16_t __attribute__((vector_size(sizeof(vector_t))));
using u16_t = uint16_t __attribute__((vector_size(sizeof(vector_t))));
using u32_t = uint32_t __attribute__((vector_size(sizeof(vector_t))));

constexpr uint32_t pixels_per_step = sizeof(vector_t) / 2;
constexpr uint32_t groups_per_step = pixels_per_step / 4;

// Copying through memcpy lets `p` have any alignment. It reads sizeof(To) bytes, whatever `p`
// points to.
template <class To, class From>
To load(const From* p) {
    To value;
    std::memcpy(&value, p, sizeof(value));
    return value;
}
template <class To, class Value>
void store(To* p, Value value) {
    std::memcpy(p, &value, sizeof(value));
}

// Pixels of 32 bits. Packing both vectors puts them in order: with AVX2, `first` has 0 to 3 and 8 to 11.
struct words_t {
    u32_t first;
    u32_t second;
};

#ifdef KELVANE_WITH_AVX2

words_t load_words(const uint8_t* p) {
    return {u32_t(_mm256_set_m128i(load<__m128i>(p + 32), load<__m128i>(p))),
            u32_t(_mm256_set_m128i(load<__m128i>(p + 48), load<__m128i>(p + 16)))};
}
void store_words(uint8_t* p, vector_t first, vector_t second) {
    // 0x20 joins the low lanes, which hold pixels 0 to 3 and 4 to 7; 0x31 joins the high ones,
    // with 8 to 11 and 12 to 15.
    store(p, _mm256_permute2x128_si256(first, second, 0x20));
    store(p + 32, _mm256_permute2x128_si256(first, second, 0x31));
}

u16_t load_bytes(const uint8_t* p) {
    return u16_t(_mm256_cvtepu8_epi16(load<__m128i>(p)));
}
void store_bytes(uint8_t* p, s16_t v) {
    const vector_t packed = _mm256_packus_epi16(vector_t(v), vector_t(v));
    // Packing leaves bytes 0 to 7 twice in the low lane and 8 to 15 twice in the high one; 0x08
    // brings quadwords 0 and 2 together.
    store(p, _mm256_castsi256_si128(_mm256_permute4x64_epi64(packed, 0x08)));
}

u16_t load_doubled(const uint16_t* p) { // one number for two pixels
    // unpacklo reads just the low half of each lane, so 0x10 first moves numbers 4 to 7 to the
    // start of the high lane.
    const vector_t spread = _mm256_permute4x64_epi64(_mm256_castsi128_si256(load<__m128i>(p)), 0x10);
    return u16_t(_mm256_unpacklo_epi16(spread, spread));
}
void store_halves(uint16_t* a, uint16_t* b, s16_t both) { // as add_neighbours gives them
    // The quadwords come as a, b, a, b; 0xD8 swaps the middle two, so that all of a's sums precede
    // b's.
    const vector_t sorted = _mm256_permute4x64_epi64(vector_t(both), 0xD8);
    store(a, _mm256_castsi256_si128(sorted));
    store(b, _mm256_extracti128_si256(sorted, 1));
}

#else

words_t load_words(const uint8_t* p) {
    return {load<u32_t>(p), load<u32_t>(p + 16)};
}
void store_words(uint8_t* p, vector_t first, vector_t second) {
    store(p, first);
    store(p + 16, second);
}

u16_t load_bytes(const uint8_t* p) {
    return u16_t(_mm_unpacklo_epi8(_mm_cvtsi64_si128(load<int64_t>(p)), vector_t()));
}
void store_bytes(uint8_t* p, s16_t v) {
    store(p, _mm_cvtsi128_si64(_mm_packus_epi16(vector_t(v), vector_t(v))));
}

u16_t load_doubled(const uint16_t* p) {
    const vector_t four = _mm_cvtsi64_si128(load<int64_t>(p));
    return u16_t(_mm_unpacklo_epi16(four, four));
}
void store_halves(uint16_t* a, uint16_t* b, s16_t both) {
    store(a, _mm_cvtsi128_si64(vector_t(both)));
    store(b, _mm_cvtsi128_si64(_mm_unpackhi_epi64(vector_t(both), vector_t(both))));
}

#endif

s16_t pack_words(u32_t first, u32_t second) {
    return s16_t(KELVANE_VECTOR(packs_epi32)(vector_t(first), vector_t(second)));
}

// The sums of two neighbours each, of both vectors.
s16_t add_neighbours(s16_t a, s16_t b) {
    // Multiplying by 1 leaves madd_epi16 just its addition of adjacent numbers. The sums of `a`
    // fill the lower half of each lane and those of `b` the upper, which store_halves relies on.
    const vector_t ones = KELVANE_VECTOR(set1_epi16)(1);
    return pack_words(u32_t(KELVANE_VECTOR(madd_epi16)(vector_t(a), ones)),
                      u32_t(KELVANE_VECTOR(madd_epi16)(vector_t(b), ones)));
}

// Below 0 becomes 0, above 255 becomes 255. Decoded colours need this, since samples that have
// lost bits can lead outside: luma 250 plus a green term of 20 is 270.
vector_t clamp_to_bytes(s16_t a, s16_t b) {
    return KELVANE_VECTOR(packus_epi16)(vector_t(a), vector_t(b));
}

struct rgb_t {
    s16_t r;
    s16_t g;
    s16_t b;
};

template <pixel_format_t format>
rgb_t load_pixels(const uint8_t* p) {
    const words_t words = load_words(p);
    const s16_t low = pack_words(words.first & 255, words.second & 255);
    const s16_t middle = pack_words(words.first >> 8 & 255, words.second >> 8 & 255);
    const s16_t high = pack_words(words.first >> 16 & 255, words.second >> 16 & 255);
    return format == pixel_format_t::x8r8g8b8 ? rgb_t{high, middle, low} : rgb_t{low, middle, high};
}

template <pixel_format_t format>
void store_pixels(uint8_t* p, rgb_t c) {
    constexpr bool has_blue_first = format == pixel_format_t::x8r8g8b8;
    const vector_t bytes_0_2 = has_blue_first ? clamp_to_bytes(c.b, c.r) : clamp_to_bytes(c.r, c.b);
    const vector_t bytes_1_3 = clamp_to_bytes(c.g, s16_t());
    // With blue first, a lane goes from b0 b1.. r0 r1.. and g0 g1.. 0 0.. to b0 g0 b1 g1.. and r0
    // 0 r1 0.., then to b0 g0 r0 0 for each pixel. The fourth byte is written as 0.
    const vector_t bytes_0_1 = KELVANE_VECTOR(unpacklo_epi8)(bytes_0_2, bytes_1_3);
    const vector_t bytes_2_3 = KELVANE_VECTOR(unpackhi_epi8)(bytes_0_2, bytes_1_3);
    store_words(p,
                KELVANE_VECTOR(unpacklo_epi16)(bytes_0_1, bytes_2_3),
                KELVANE_VECTOR(unpackhi_epi16)(bytes_0_1, bytes_2_3));
}

// The product must stay below 65536. A chroma sample of 255 with {257, 7} gives 65535, which just
// fits as an unsigned number, and then 511.
s16_t expand(u16_t codes, sample_expansion_t by) {
    return s16_t(codes * by.multiplier >> by.shift);
}

// A row of samples that a kernel walks along, and a place for its last, incomplete step.
template <class Sample, uint32_t samples_per_group>
struct row_t {
    explicit row_t(Sample* row) : at(row) {}

    void advance() { at += samples_per_group * groups_per_step; }
    // A step loads and stores whole vectors, so an incomplete one would run past the row's end. It
    // works on `scratch` instead, because `at` is redirected before the step reads it.
    void enter_scratch(uint32_t groups) {
        // The groups beyond the end are computed from zeros, not from unset memory; leave_scratch
        // doesn't copy them back.
        std::memset(scratch, 0, sizeof(scratch));
        if constexpr (std::is_const_v<Sample>)
            std::memcpy(scratch, at, groups * samples_per_group * sizeof(Sample));
        rest = at;
        at = scratch;
    }
    void leave_scratch(uint32_t groups) {
        if constexpr (!std::is_const_v<Sample>)
            std::memcpy(rest, scratch, groups * samples_per_group * sizeof(Sample));
    }

    Sample* at;
    Sample* rest;
    std::remove_const_t<Sample> scratch[samples_per_group * groups_per_step];
};

// `step` handles groups_per_step groups of 4 pixels at the rows' positions.
template <class Step, class... Rows>
void walk(uint32_t count, const Step& step, Rows&... rows) {
    // `count` is in groups of 4 pixels. With SSE2, 5 groups are two steps in place and one in
    // scratch, from which one group is copied out. Rows serve for one walk, since `at` may be left
    // in scratch.
    for (; count >= groups_per_step; count -= groups_per_step) {
        step();
        (rows.advance(), ...);
    }
    if (count > 0) {
        (rows.enter_scratch(count), ...);
        step();
        (rows.leave_scratch(count), ...);
    }
}

// Luma is (G + (R + B) / 2) / 2 for each pixel. The differences G - (R + B) / 2 and R - B are
// added up over both rows here, and over two columns by add_neighbours.
template <pixel_format_t format>
void to_ycocg420(const uint8_t* pixels0, const uint8_t* pixels1, uint8_t* luma0, uint8_t* luma1, uint16_t* cg,
                 uint16_t* co, uint32_t luma_shift, uint32_t chroma_shift, uint32_t count) {
    row_t<const uint8_t, 4 * bytes_per_pixel(format)> from0(pixels0), from1(pixels1);
    row_t<uint8_t, 4> y0(luma0), y1(luma1);
    row_t<uint16_t, 2> green(cg), orange(co);
    const auto step = [&] {
        const rgb_t a = load_pixels<format>(from0.at);
        const rgb_t b = load_pixels<format>(from1.at);
        const s16_t ta = (a.r + a.b) >> 1;
        const s16_t tb = (b.r + b.b) >> 1;
        store_bytes(y0.at, (a.g + ta) >> (luma_shift + 1));
        store_bytes(y1.at, (b.g + tb) >> (luma_shift + 1));
        const s16_t sums = add_neighbours(a.g - ta + b.g - tb, a.r - a.b + b.r - b.b);
        // Four differences add up to -1020 to 1020, so 1024 makes them positive, and 2 of the
        // shift take the mean. Grey gives 1024 >> 3 = 128 at 8 bits, which from_ycocg420 expands
        // to 257 and turns back into 0.
        store_halves(green.at, orange.at, (sums + 1024) >> (chroma_shift + 2));
    };
    walk(count, step, from0, from1, y0, y1, green, orange);
}

template <pixel_format_t format>
void to_ycocg444(const uint8_t* pixels, uint8_t* luma, uint16_t* cg, uint16_t* co, uint32_t luma_shift,
                 uint32_t chroma_shift, uint32_t count) {
    row_t<const uint8_t, 4 * bytes_per_pixel(format)> from(pixels);
    row_t<uint8_t, 4> y(luma);
    row_t<uint16_t, 4> green(cg), orange(co);
    const auto step = [&] {
        const rgb_t c = load_pixels<format>(from.at);
        // Each line uses the ones before, so that from_ycocg444 can undo them in reverse. For R
        // 200, G 100, B 50: o = 150, t = 125, g = -25 and luma 112; with both shifts 0, the colour
        // returns exactly.
        const s16_t o = c.r - c.b;
        const s16_t t = c.b + (o >> 1);
        const s16_t g = c.g - t;
        store_bytes(y.at, (t + (g >> 1)) >> luma_shift);
        // 255 moves the differences from -255..255 to 0..510, which takes 9 bits.
        store(green.at, (g + 255) >> chroma_shift);
        store(orange.at, (o + 255) >> chroma_shift);
    };
    walk(count, step, from, y, green, orange);
}

template <pixel_format_t format>
void from_ycocg420(const uint8_t* luma0, const uint8_t* luma1, const uint16_t* cg, const uint16_t* co,
                   uint8_t* pixels0, uint8_t* pixels1, sample_expansion_t luma_expansion,
                   sample_expansion_t chroma_expansion, uint32_t count) {
    row_t<const uint8_t, 4> y0(luma0), y1(luma1);
    row_t<const uint16_t, 2> green(cg), orange(co);
    row_t<uint8_t, 4 * bytes_per_pixel(format)> to0(pixels0), to1(pixels1);
    const auto step = [&] {
        // Halved, since luma is the mean of G and (R + B) / 2: adding half their difference gives
        // G, taking it away gives the other.
        const s16_t g = (expand(load_doubled(green.at), chroma_expansion) - 256) >> 1;
        const s16_t o = (expand(load_doubled(orange.at), chroma_expansion) - 256) >> 1;
        const s16_t a = expand(load_bytes(y0.at), luma_expansion);
        const s16_t b = expand(load_bytes(y1.at), luma_expansion);
        store_pixels<format>(to0.at, {a - g + o, a + g, a - g - o});
        store_pixels<format>(to1.at, {b - g + o, b + g, b - g - o});
    };
    walk(count, step, y0, y1, green, orange, to0, to1);
}

template <pixel_format_t format>
void from_ycocg444(const uint8_t* luma, const uint16_t* cg, const uint16_t* co, uint8_t* pixels,
                   sample_expansion_t luma_expansion, sample_expansion_t chroma_expansion, uint32_t count) {
    row_t<const uint8_t, 4> y(luma);
    row_t<const uint16_t, 4> green(cg), orange(co);
    row_t<uint8_t, 4 * bytes_per_pixel(format)> to(pixels);
    const auto step = [&] {
        const s16_t g = expand(load<u16_t>(green.at), chroma_expansion) - 255;
        const s16_t o = expand(load<u16_t>(orange.at), chroma_expansion) - 255;
        // `>>` rounds down here as in to_ycocg444: for g = -25 both use -13, so nothing is lost by
        // halving.
        const s16_t t = expand(load_bytes(y.at), luma_expansion) - (g >> 1);
        const s16_t b = t - (o >> 1);
        store_pixels<format>(to.at, {b + o, g + t, b});
    };
    walk(count, step, y, green, orange, to);
}

using enum pixel_format_t;
// Both functions of a pair have the same signature, so the compiler wouldn't notice if they were
// swapped.
constexpr pixel_kernels_t wide_pixel_kernels = {
    {to_ycocg420<x8r8g8b8>, to_ycocg420<x8b8g8r8>},
    {to_ycocg444<x8r8g8b8>, to_ycocg444<x8b8g8r8>},
    {from_ycocg420<x8r8g8b8>, from_ycocg420<x8b8g8r8>},
    {from_ycocg444<x8r8g8b8>, from_ycocg444<x8b8g8r8>},
};

} // namespace

} // namespace app
