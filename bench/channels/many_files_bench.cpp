/* A folder with a million files: what the last ones cost beside the first, and how much memory both ends take
together. Nothing lies between them, so it's the disks and our own work. */

#include <benchmark/benchmark.h>

#include <fstream>
#include <string>

#include "channels/files/test_files.h"

namespace app {
namespace {

constexpr uint32_t files = 1'000'000, in_folder = 1000;

uint64_t memory_kb() {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
        if (word == "VmRSS:") {
            uint64_t size = 0;
            status >> size;
            return size;
        }
    }
    return 0;
}

class many_files_t : public files_test_t {
public:
    void TestBody() override {}
    void run(benchmark::State& state) {
        for (uint32_t i = 0; i < files / in_folder; ++i) {
            const std::filesystem::path folder = there() / "many" / std::to_string(i);
            std::filesystem::create_directories(folder);
            for (uint32_t j = 0; j < in_folder; ++j)
                std::ofstream(folder / std::to_string(j));
        }
        const uint64_t before_kb = memory_kb();
        uint64_t most_kb = 0;
        double tenth = 0, last_tenth = 0; // when so many had come
        const stopwatch_t watch;
        begin_transfer([](files_t& its) { its.copy(its.there(), {"many"}); });
        for (bool is_over = false; !is_over; sleep_ms(10)) {
            const auto transfer = newest();
            const double now = static_cast<double>(watch.elapsed()) / 1e6;
            most_kb = std::max(most_kb, memory_kb());
            is_over = transfer.is_over();
            tenth = transfer.done_items < files / 10 ? now : tenth;
            last_tenth = transfer.done_items < files / 10 * 9 ? now : last_tenth;
        }
        const double all = static_cast<double>(watch.elapsed()) / 1e6;
        if (newest().done_items != files + files / in_folder + 1)
            state.SkipWithError("not all has come");
        state.SetIterationTime(all);
        state.counters["last_to_first"] = (all - last_tenth) / tenth;
        state.counters["memory_mb"] = static_cast<double>(most_kb - before_kb) / 1024;
    }
};

void million_files(benchmark::State& state) {
    log_set_file_path("/dev/null");
    for (auto _ : state)
        many_files_t().run(state);
}
BENCHMARK(million_files)->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kSecond);

} // namespace
} // namespace app
