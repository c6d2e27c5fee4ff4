#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "channels/test_sound.h"

// How much later something is heard at the viewer's loudspeaker than at the host's, on PulseAudio. The plain
// one is a pipe between two of the server's own programs, which neither codes nor sends. Ours may be four
// frames later, 80 ms. And what the code itself costs.
namespace app {
namespace {

void hear(benchmark::State& state, bool is_ours) {
    setenv("LC_ALL", "C.UTF-8", 1);
    log_set_file_path("/dev/null");
    test_sound_server_t server(test_sound_server_t::pulseaudio);
    server.start({"speaker", "headphones"});
    std::optional<test_sound_session_t> session;
    std::optional<child_process_t> pipe;
    if (is_ours) {
        session.emplace(test_sound_session_t::computer_t{"0a", "speaker"},
                        test_sound_session_t::computer_t{"0b", "headphones"});
        session->begin();
    } else {
        pipe.emplace(start_program({.arguments = {"sh",
                                                  "-c",
                                                  "parec --raw --latency-msec=20 -d speaker.monitor | "
                                                  "pacat --raw --latency-msec=40 -d headphones"}}));
    }
    std::vector<int16_t> samples(size_t{500} * 48); // a short tone, and a pause
    for (size_t i = 0; i < 100 * 48; ++i)
        samples[i] =
            static_cast<int16_t>(8000 * std::sin(2 * std::numbers::pi * static_cast<double>(i) / 48));
    const test_ear_t here("speaker.monitor"), there("headphones.monitor");
    const test_player_t player(server, "speaker", samples);
    eventually([&] { return there.sounds().size() >= 25; });
    for (auto _ : state)
        state.SetIterationTime(static_cast<double>(delay_ms(here, there)) / 1000);
    server.stop(); // both programs of the pipe end with it
}
BENCHMARK_CAPTURE(hear, ours, true)
    ->Name("delay/ours")
    ->Iterations(1)
    ->Repetitions(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(hear, plain, false)
    ->Name("delay/plain")
    ->Iterations(1)
    ->Repetitions(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void take_frame(benchmark::State& state) { // 20 ms of the viewer's buffer
    sound_buffer_t buffer;
    std::vector<sound_sample_t> frame(960, {1000, -1000});
    double now = 0;
    for (auto _ : state) {
        buffer.put(frame, now);
        buffer.take(frame, now += 20);
    }
}
BENCHMARK(take_frame)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace app
