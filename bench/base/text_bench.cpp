// Short formatted texts beside snprintf, and look-ups beside std::unordered_map with the standard hash.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/containers/hash_table.h"
#include "base/text/format.h"

namespace {

using namespace base;

const string_t key = "kl.session.keep_alive";

void string_format_short(benchmark::State& state) {
    uint32_t n = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(string_format("%S=%u (%s)", key, n++, "system"));
}
BENCHMARK(string_format_short)->Name("short text/ours");

void snprintf_short(benchmark::State& state) {
    uint32_t n = 0;
    for (auto _ : state) {
        char text[128];
        std::snprintf(text, sizeof(text), "%s=%u (%s)", key.c_str(), n++, "system");
        benchmark::DoNotOptimize(std::string(text));
    }
}
BENCHMARK(snprintf_short)->Name("short text/plain");

void string_format_padded(benchmark::State& state) {
    uint32_t n = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(string_format("%02u:%02u %04x", n & 31, n & 63, n)), ++n;
}
BENCHMARK(string_format_padded)->Name("padded numbers/ours");

void snprintf_padded(benchmark::State& state) {
    uint32_t n = 0;
    for (auto _ : state) {
        char text[128];
        std::snprintf(text, sizeof(text), "%02u:%02u %04x", n & 31, n & 63, n);
        benchmark::DoNotOptimize(std::string(text));
        ++n;
    }
}
BENCHMARK(snprintf_padded)->Name("padded numbers/plain");

template <class Map>
void look_up(benchmark::State& state) {
    using text_t = typename Map::key_type;
    std::vector<text_t> keys;
    Map map;
    for (int i = 0; i < 500; ++i) {
        keys.emplace_back(("kl.session.setting_" + std::to_string(i * 7919)).c_str());
        map[keys.back()] = i;
    }
    size_t n = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(map.find(keys[n++ % keys.size()]));
}
BENCHMARK(look_up<hash_table_t<string_t, int>>)->Name("hash look-up/ours");
BENCHMARK(look_up<std::unordered_map<std::string, int>>)->Name("hash look-up/plain");

} // namespace
