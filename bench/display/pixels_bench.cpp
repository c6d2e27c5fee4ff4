// A full-HD frame: each pixel kernel of the processor's fastest kind beside its scalar form, and the search
// for changes beside a bare copy of the frame.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <string>

#include "base/system/platform.h"
#include "display/frame_exchange.h"
#include "display/pixel_kernels.h"
#include "display/pixel_mode.h"
#include "display/test_pictures.h"

namespace {

using namespace app;
using enum pixel_format_t;

constexpr extent_t size = {1920, 1080};
constexpr uint32_t tile_groups = tile_size / 4;

const pixel_kernels_t& fastest = cpu_has_avx2() ? pixel_kernels_avx2 : pixel_kernels_sse2;

// The planes of one tile, through which the whole frame goes as in the coder.
struct tile_t {
    static constexpr size_t samples = tile_size * tile_size;

    std::array<uint8_t, samples> luma{};
    std::array<uint16_t, samples> cg{};
    std::array<uint16_t, samples> co{};
};

// Calls for each pair of rows of each tile: with the number of its first sample in the tile, and its pixels.
template <class Frame, class Call>
void for_each_row_pair(benchmark::State& state, Frame& frame, const Call& call) {
    for (auto _ : state) {
        for (int32_t top = 0; top < size.height; top += tile_size) {
            for (int32_t x = 0; x < size.width; x += tile_size) {
                for (int32_t y = 0; y < std::min(tile_size, size.height - top); y += 2)
                    call(y * tile_size, frame.pixel(x, top + y), frame.pixel(x, top + y + 1));
            }
        }
        benchmark::ClobberMemory();
    }
}

void to_planes_420(benchmark::State& state, const pixel_kernels_t& kernels, pixel_format_t format) {
    const surface_t frame = noise_surface(size, format);
    tile_t to;
    for_each_row_pair(state, frame, [&](int32_t at, const uint8_t* row0, const uint8_t* row1) {
        kernels.to_ycocg420[format](row0,
                                    row1,
                                    &to.luma[at],
                                    &to.luma[at + tile_size],
                                    &to.cg[at / 4],
                                    &to.co[at / 4],
                                    2,
                                    2,
                                    tile_groups);
    });
}

void to_planes_444(benchmark::State& state, const pixel_kernels_t& kernels, pixel_format_t format) {
    const surface_t frame = noise_surface(size, format);
    tile_t to;
    for_each_row_pair(state, frame, [&](int32_t at, const uint8_t* row0, const uint8_t* row1) {
        for (const uint8_t* row : {row0, row1}) {
            kernels.to_ycocg444[format](row, &to.luma[at], &to.cg[at], &to.co[at], 2, 2, tile_groups);
            at += tile_size;
        }
    });
}

void from_planes_420(benchmark::State& state, const pixel_kernels_t& kernels, pixel_format_t format) {
    const pixel_mode_t mode(9);
    const tile_t from;
    surface_t frame(size, format);
    for_each_row_pair(state, frame, [&](int32_t at, uint8_t* row0, uint8_t* row1) {
        kernels.from_ycocg420[format](&from.luma[at],
                                      &from.luma[at + tile_size],
                                      &from.cg[at / 4],
                                      &from.co[at / 4],
                                      row0,
                                      row1,
                                      mode.luma_expansion(),
                                      mode.chroma_expansion(),
                                      tile_groups);
    });
}

void from_planes_444(benchmark::State& state, const pixel_kernels_t& kernels, pixel_format_t format) {
    const pixel_mode_t mode(9, subsampling_t::yuv444);
    const tile_t from;
    surface_t frame(size, format);
    for_each_row_pair(state, frame, [&](int32_t at, uint8_t* row0, uint8_t* row1) {
        for (uint8_t* row : {row0, row1}) {
            kernels.from_ycocg444[format](&from.luma[at],
                                          &from.cg[at],
                                          &from.co[at],
                                          row,
                                          mode.luma_expansion(),
                                          mode.chroma_expansion(),
                                          tile_groups);
            at += tile_size;
        }
    });
}

const bool kernels_are_registered = [] {
    const auto add = [](const std::string& name, auto run, auto... format) {
        benchmark::RegisterBenchmark((name + "/ours").c_str(), run, fastest, format...);
        benchmark::RegisterBenchmark((name + "/plain").c_str(), run, pixel_kernels_scalar, format...);
    };
    for (const pixel_format_t format : {x8r8g8b8, x8b8g8r8}) {
        const std::string name = pixel_format_name(format);
        add(name + " to 4:2:0", to_planes_420, format);
        add(name + " to 4:4:4", to_planes_444, format);
        add(name + " from 4:2:0", from_planes_420, format);
        add(name + " from 4:4:4", from_planes_444, format);
    }
    return true;
}();

void copy_frame(benchmark::State& state) {
    const surface_t frame = noise_surface(size);
    surface_t to = copy_of(frame);
    for (auto _ : state) {
        std::memcpy(to.row(0), frame.row(0), size_t{1920} * 1080 * 4);
        benchmark::ClobberMemory();
    }
}

void compare_frames(benchmark::State& state) { // that are alike, so that every pixel is looked at
    const surface_t last = noise_surface(size);
    const surface_t frame = copy_of(last);
    for (auto _ : state)
        benchmark::DoNotOptimize(changed_blocks(last, frame));
}
BENCHMARK(compare_frames)->Name("compare a frame/ours");
BENCHMARK(copy_frame)->Name("compare a frame/plain");

// Two frames in turns, which differ in a line of text or in everything: with the search for scrolled content
// and a consumer that fetches each.
void exchange(benchmark::State& state, const rect_t& area) {
    surface_t frames[] = {noise_surface(size), noise_surface(size)};
    std::mt19937 random(5);
    draw_noise(frames[1], area, random);
    frame_producer_t producer("screen");
    const auto consumer = producer.create_consumer();
    producer.submit(frames[1]);
    uint32_t turn = 0;
    for (auto _ : state) {
        block_map_t damage(size);
        damage.mark_rect(area);
        producer.submit(frames[turn++ % 2], &damage);
        benchmark::DoNotOptimize(consumer->fetch());
    }
}
BENCHMARK_CAPTURE(exchange, line, rect_t{100, 500, 900, 520})->Name("exchange a line of text/ours");
BENCHMARK(copy_frame)->Name("exchange a line of text/plain");
BENCHMARK_CAPTURE(exchange, frame, rect_t(size))->Name("exchange a whole frame/ours");
BENCHMARK(copy_frame)->Name("exchange a whole frame/plain");

} // namespace
