// The main window of somebody with 5000 recent calls, from its making until it is drawn, beside that of
// somebody with none. It may come 1.2 times as late.

#include <benchmark/benchmark.h>
#include <gdk/gdk.h>

#include "ui/main/test_main_window.h"

namespace app {
namespace {

class user_t final : public main_window_test_t {
public:
    explicit user_t(uint32_t calls) {
        string_t text;
        for (uint32_t i = 0; i < calls; ++i)
            text.append_separated(string_format("%u,%u,Computer %u,", 200000000 + i, 200000000 + i, i), ";");
        settings.write(layer_id_t::user, "kl.roster.items", text);
    }
    void open_and_draw() {
        open_again();
        test_windows().thread.show_changes();
        gdk_window_process_all_updates();
        gdk_flush();
    }

private:
    void TestBody() override {}
};

void open_window(benchmark::State& state, uint32_t calls) {
    user_t user(calls);
    for (auto _ : state)
        user.open_and_draw();
}
BENCHMARK_CAPTURE(open_window, ours, 5000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(open_window, plain, 0)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace app
