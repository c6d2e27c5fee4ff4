// The memory that a screen of 1280x720 takes, and what of it is still there when it isn't needed any more: on
// the sharing computer ten seconds after a video, and on the viewer's after a session with ever new pictures.

#include <benchmark/benchmark.h>

#include <fstream>
#include <memory>

#include "display/test_line.h"

namespace {

using namespace app;

constexpr extent_t screen = {1280, 720};

double used_mb() {
    std::ifstream file("/proc/self/statm");
    double all = 0, used = 0; // in pages of 4 KB
    file >> all >> used;
    return used / 256;
}

// Shows frames in which everything is new, and then does what ends the need for their memory.
template <class End>
void measure(benchmark::State& state, uint32_t frames, uint64_t pause_ms, End end) {
    std::mt19937 random(1);
    for (auto _ : state) {
        const double before = used_mb();
        auto line = std::make_unique<test_line_t>();
        const auto show = [&] {
            line->show(noise_surface(screen, pixel_format_t::x8r8g8b8, random()), pause_ms);
        };
        for (uint32_t frame = 0; frame < frames; ++frame)
            show();
        state.counters["MB:taken"] = used_mb() - before;
        end(line);
        state.counters["MB:left"] = used_mb() - before;
    }
}

// What is left is mostly the viewer's: his decoders must be ready for a video that goes on.
void after_video(benchmark::State& state) {
    measure(state, 40, 33, [](const std::unique_ptr<test_line_t>& line) {
        line->rest();
        line->coder.tidy(line->now_ms + 60'000);
    });
}
BENCHMARK(after_video)->Name("after a video")->Iterations(1)->Unit(benchmark::kMillisecond);

void after_session(benchmark::State& state) {
    measure(state, 40, 400, [](std::unique_ptr<test_line_t>& line) { line = nullptr; });
}
BENCHMARK(after_session)->Name("after a session")->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
