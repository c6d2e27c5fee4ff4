// One setting as code reads it again and again, and one look-up through all layers, beside a bare hash map.

#include <benchmark/benchmark.h>

#include <string>
#include <unordered_map>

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

} // namespace
