// What one more call costs among 10,000 that are known, beside one among 1000: at most 15 times as much.

#include <benchmark/benchmark.h>

#include "base/files/test_support.h"
#include "base/text/format.h"
#include "config/resources.h"
#include "roster/contacts.h"
#include "roster/test_ui.h"

namespace app {
namespace {

void note_call(benchmark::State& state, uint32_t count) {
    const scratch_dir_t folder;
    log_set_file_path("/dev/null");
    string_t calls;
    for (uint32_t i = 0; i < count; ++i)
        calls.append_separated(string_format("%u,%u,Computer %u,", 1000 + i, 1000 + i, i), ";");
    config_store_t settings;
    settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
    settings.add_file_layer(layer_id_t::user, folder / "user.conf", 0600);
    settings.write(layer_id_t::user, "kl.roster.items", calls);
    test_ui_t ui;
    contacts_t contacts(settings, ui);
    uint32_t number = 0;
    for (auto _ : state) {
        contacts.note_call(string_format("%u", 1000 + number % count));
        number += 7919;
        ui.run_queued();
    }
}
BENCHMARK_CAPTURE(note_call, ours, 10000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(note_call, plain, 1000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace app
