// One setting as code reads it again and again, and one look-up through all layers, beside a bare hash map.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>
#include <unordered_map>

#include "actor/scheduler.h"
#include "actor/wait.h"
#include "base/files/test_support.h"
#include "base/system/clocks.h"
#include "base/threads/msg_loop.h"
#include "config/resources.h"
#include "config/setting.h"

namespace {

using namespace base;

constexpr char number_key[] = "kl.security.update_check_interval";
constexpr char text_key[] = "kl.vorlix.conn_methods"; // too long for a text to hold inside itself

// Eight layers, of which only the lowest has the keys.
struct filled_store_t {
    filled_store_t() {
        for (const uint32_t id : {2, 5, 6, 7, 8, 11})
            store.add_text_layer(layer_id_t{id}, embedded_resource("links.txt"));
        store.add_text_layer(layer_id_t::fixed, embedded_resource("fixed.txt"));
        store.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
    }
    config_store_t store;
};

config_store_t& store() {
    static filled_store_t filled;
    return filled.store;
}

void read_number(benchmark::State& state) {
    const setting_t<uint32_t> setting(store(), layer_id_t::none, number_key);
    for (auto _ : state)
        benchmark::DoNotOptimize(setting.get());
}
BENCHMARK(read_number)->Name("number of a setting/ours");

void read_text(benchmark::State& state) {
    const setting_t<string_t> setting(store(), layer_id_t::none, text_key);
    for (auto _ : state)
        benchmark::DoNotOptimize(setting.get());
}
BENCHMARK(read_text)->Name("text of a setting/ours");

void look_up(benchmark::State& state) {
    const string_t key = number_key;
    for (auto _ : state)
        benchmark::DoNotOptimize(store().read(key));
}
BENCHMARK(look_up)->Name("look-up in eight layers/ours");

// The same texts in one map, without layers, locks and numbers.
void look_up_in_map(benchmark::State& state, const char* name) {
    std::unordered_map<std::string, std::string> map;
    for (const auto& [key, value] : store().list_keys(""))
        map.emplace(key.c_str(), value.c_str());
    const std::string key = name;
    for (auto _ : state)
        benchmark::DoNotOptimize(std::string(map.find(key)->second));
}
BENCHMARK_CAPTURE(look_up_in_map, number, number_key)->Name("number of a setting/plain");
BENCHMARK_CAPTURE(look_up_in_map, text, text_key)->Name("text of a setting/plain");
BENCHMARK_CAPTURE(look_up_in_map, layers, number_key)->Name("look-up in eight layers/plain");

// How long a fiber sleeps that wants to wake after 10 ms, while another one writes a setting each
// millisecond: with a store that saves on a thread of its own, and with one that saves at once.
void sleep_beside_writer(benchmark::State& state, bool saves_elsewhere) {
    log_set_switch(false);
    const scratch_dir_t dir;
    msg_loop_t disk;
    disk.start("disk");
    config_store_t written;
    written.add_file_layer(layer_id_t::service, dir / "service.conf", 0600);
    if (saves_elsewhere)
        written.save_on(disk);
    fiber::scheduler_t scheduler;
    fiber::fiber_create(scheduler, [&] {
        const auto writer = fiber::fiber_spawn([&] {
            for (uint32_t i = 0; fiber::fiber_sleep(1); ++i)
                written.write(layer_id_t::service, "kl.count", string_format("%u", i));
        });
        stopwatch_t watch;
        int64_t longest = 0;
        for (auto _ : state) {
            watch.restart();
            fiber::fiber_sleep(10);
            longest = std::max(longest, watch.elapsed());
        }
        state.counters["longest_ms"] = static_cast<double>(longest) / 1000;
        writer->quit();
    });
    scheduler.run();
}
BENCHMARK_CAPTURE(sleep_beside_writer, ours, true)->Name("10 ms beside a writer/ours")->UseRealTime();
BENCHMARK_CAPTURE(sleep_beside_writer, plain, false)->Name("10 ms beside a writer/plain")->UseRealTime();

} // namespace
