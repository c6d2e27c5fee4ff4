/*
 * Checks the pixel kernels in two ways: the faster sets against the scalar one on random rows, and
 * the transforms against fixed values and for exact return. For the comparison, run_all() feeds a
 * set of kernels from a seeded source, so two sets get the same input, and it returns inputs and
 * outputs alike. That shows a wrong result as well as a write to a row that should only be read.
 */
#include "display/pixel_kernels.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "base/errors/log.h"
#include "base/names.h"
#include "base/system/platform.h"
#include "display/pixel_mode.h"

namespace app {
namespace {

using enum pixel_format_t;
using enum subsampling_t;

struct level_t {
    const char* name;
    const pixel_kernels_t& kernels;
};

std::vector<level_t> faster_levels() {
    std::vector<level_t> levels = {{"SSE2", pixel_kernels_sse2}};
    // Calling AVX2 code on a processor without it would end the test with an illegal instruction.
    if (cpu_has_avx2())
        levels.push_back({"AVX2", pixel_kernels_avx2});
    return levels;
}

// Rows for one call: as long as the call may touch them, each in memory of its own, where the address
// sanitizer sees every byte beyond. What a row holds before is the same for all levels.
class rows_t {
public:
    // The offset counts elements, not bytes: at offset 3 a row of uint16_t starts 6 bytes in and
    // stays aligned for its type.
    rows_t(uint32_t seed, uint32_t offset) : random_(seed), offset_(offset) {}

    template <class T>
    T* row(size_t count, uint32_t limit = 256) {
        const size_t offset = offset_ * sizeof(T);
        auto& bytes = rows_.emplace_back(offset + count * sizeof(T));
        // Shrunk before the address is taken, as this may move the bytes. Later rows don't move
        // them: when rows_ grows, the inner vectors are moved and keep their buffers.
        bytes.shrink_to_fit();
        const auto row = reinterpret_cast<T*>(bytes.data() + offset);
        // Output rows are filled, too, so a value that a kernel forgets to write shows up as a
        // difference between two sets only if they differ in it.
        for (size_t i = 0; i < count; ++i)
            row[i] = static_cast<T>(random_() % limit);
        return row;
    }
    // Includes the bytes before each offset, so a write ahead of a row is seen.
    const std::vector<std::vector<uint8_t>>& bytes() const { return rows_; }

private:
    std::mt19937 random_;
    uint32_t offset_;
    std::vector<std::vector<uint8_t>> rows_;
};

// Calls each kernel once with random rows, and returns all rows.
std::vector<std::vector<uint8_t>> run_all(const pixel_kernels_t& kernels, pixel_format_t format,
                                          uint32_t groups, uint32_t offset, const pixel_mode_t& mode) {
    const size_t width = size_t{groups} * 4;
    const size_t bytes = width * bytes_per_pixel(format);
    rows_t rows(groups, offset);
    const auto pixels = [&] { return rows.row<uint8_t>(bytes); };
    const auto luma = [&] { return rows.row<uint8_t>(width); };
    // Chroma takes all values of 9 bits, whatever the mode's precision.
    const auto chroma = [&](size_t count) { return rows.row<uint16_t>(count, 512); };
    if (mode.subsampling() == yuv420) {
        // The rows are made in a fixed order, as declarators are evaluated from left to right.
        // Both sets of kernels therefore get the same random bytes.
        const auto p0 = pixels(), p1 = pixels(), y0 = luma(), y1 = luma();
        const auto cg = chroma(width / 2), co = chroma(width / 2);
        kernels.to_ycocg420[format](p0, p1, y0, y1, cg, co, mode.luma_shift(), mode.chroma_shift(), groups);
        // The way back starts from new random samples, not from the results above, so it also
        // meets combinations that no colour gives and that have to be clamped.
        const auto from_y0 = luma(), from_y1 = luma(), to0 = pixels(), to1 = pixels();
        const auto from_cg = chroma(width / 2), from_co = chroma(width / 2);
        kernels.from_ycocg420[format](from_y0,
                                      from_y1,
                                      from_cg,
                                      from_co,
                                      to0,
                                      to1,
                                      mode.luma_expansion(),
                                      mode.chroma_expansion(),
                                      groups);
    } else {
        const auto p = pixels(), y = luma();
        const auto cg = chroma(width), co = chroma(width);
        kernels.to_ycocg444[format](p, y, cg, co, mode.luma_shift(), mode.chroma_shift(), groups);
        const auto from_y = luma(), to = pixels();
        const auto from_cg = chroma(width), from_co = chroma(width);
        kernels.from_ycocg444[format](
            from_y, from_cg, from_co, to, mode.luma_expansion(), mode.chroma_expansion(), groups);
    }
    return rows.bytes();
}

TEST(pixel_kernels, faster_ones_equal_the_scalar_ones_in_every_format_width_and_alignment) {
    for (const level_t& level : faster_levels()) {
        for (const pixel_format_t format : {x8r8g8b8, x8b8g8r8}) {
            for (const subsampling_t subsampling : {yuv420, yuv444}) {
                for (uint32_t quality = 0; quality <= 9; ++quality) {
                    const pixel_mode_t mode(quality, subsampling);
                    for (uint32_t groups = 1; groups <= 17; ++groups) {
                        // With 3 groups and quality 4 this is 19 % 16 = 3. As 5 and 16 have no
                        // common factor, 16 successive widths go through all 16 offsets.
                        const uint32_t offset = (groups * 5 + quality) % 16;
                        ASSERT_EQ(run_all(level.kernels, format, groups, offset, mode),
                                  run_all(pixel_kernels_scalar, format, groups, offset, mode))
                            << level.name << ", " << pixel_format_name(format) << ", "
                            << mode.to_string().c_str() << ", " << groups << " groups";
                    }
                }
            }
        }
    }
}

TEST(pixel_kernels, there_are_none_for_other_formats) {
    // The first has an empty slot in the table; the others have codes beyond its end, r8g8b8 being
    // the first of them.
    for (const pixel_format_t format : {undefined, r8g8b8, r5g6b5, pixel_format_t(~0u)}) {
        EXPECT_EQ(pixel_kernels.to_ycocg420[format], nullptr);
        EXPECT_EQ(pixel_kernels.from_ycocg444[format], nullptr);
    }
}

// A colour and the samples expected for it. The fourth byte is sometimes 7, which must not change
// the result.
struct sample_t {
    uint8_t pixel[4]; // blue, green, red
    int luma, cg, co;
};

TEST(pixel_kernels, transform_known_colours_as_the_other_computer_expects) {
    // Pure red, for example: t = 127, so luma is 127 >> 1 = 63, Cg is (-508 + 1024) >> 3 = 64 and
    // Co is (1020 + 1024) >> 3 = 255.
    const sample_t at_420[] = {
        // four equal pixels, at 8 bits
        {{255, 255, 255, 7}, 255, 128, 128},
        {{0, 0, 255, 0}, 63, 64, 255},
        {{255, 0, 0, 0}, 63, 64, 0},
        {{0, 0, 1, 0}, 0, 128, 128}, // odd sums are halved for each pixel
    };
    // Pure green: orange and t are 0 and green is 255, so luma is 127, Cg 255 + 255 = 510 and Co
    // 255.
    const sample_t at_444[] = {
        {{0, 0, 0, 0}, 0, 255, 255},
        {{255, 255, 255, 7}, 255, 255, 255},
        {{0, 0, 255, 0}, 63, 128, 510},
        {{255, 0, 0, 0}, 63, 128, 0},
        {{0, 255, 0, 0}, 127, 510, 255},
    };
    for (const pixel_kernels_t& kernels : {pixel_kernels_scalar, pixel_kernels_sse2}) {
        const auto row_of = [](const sample_t& s) {
            std::vector<uint8_t> row;
            for (int i = 0; i < 4; ++i)
                row.insert(row.end(), s.pixel, s.pixel + 4);
            return row;
        };
        uint8_t y0[4], y1[4];
        uint16_t cg[4], co[4];
        for (const sample_t& s : at_420) {
            const auto row = row_of(s);
            // The same row serves as both rows, so each 2 by 2 group has one colour. A chroma
            // shift of 1 leaves 8 bits.
            kernels.to_ycocg420[x8r8g8b8](row.data(), row.data(), y0, y1, cg, co, 0, 1, 1);
            EXPECT_EQ(y0[3], s.luma);
            EXPECT_EQ(y1[0], s.luma);
            EXPECT_EQ(cg[1], s.cg);
            EXPECT_EQ(co[0], s.co);
        }
        for (const sample_t& s : at_444) {
            const auto row = row_of(s);
            kernels.to_ycocg444[x8r8g8b8](row.data(), y0, cg, co, 0, 0, 1);
            EXPECT_EQ(y0[2], s.luma);
            EXPECT_EQ(cg[3], s.cg);
            EXPECT_EQ(co[0], s.co);
        }
    }
}

TEST(pixel_kernels, keep_every_colour_at_full_precision) {
    // Comes before the init, which writes a line to the log.
    log_set_file_path("/dev/null");
    pixel_kernels_init();
    const pixel_mode_t exact(9, yuv444);
    constexpr size_t width = 4096;
    std::vector<uint32_t> row(width), back(width);
    std::vector<uint8_t> luma(width);
    std::vector<uint16_t> cg(width), co(width);
    // Goes through all 2^24 colours, 4096 in each call. The fourth byte is 0 in every word, as the
    // kernels write it, so whole words can be compared.
    for (uint32_t first = 0; first < 1u << 24; first += width) {
        for (uint32_t i = 0; i < width; ++i)
            row[i] = first + i;
        pixel_kernels.to_ycocg444[x8r8g8b8](
            reinterpret_cast<const uint8_t*>(row.data()), luma.data(), cg.data(), co.data(), 0, 0, width / 4);
        pixel_kernels.from_ycocg444[x8r8g8b8](luma.data(),
                                              cg.data(),
                                              co.data(),
                                              reinterpret_cast<uint8_t*>(back.data()),
                                              exact.luma_expansion(),
                                              exact.chroma_expansion(),
                                              width / 4);
        ASSERT_EQ(row, back) << first;
    }
}

} // namespace
} // namespace app
