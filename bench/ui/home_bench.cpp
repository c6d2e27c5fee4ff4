// The main window of somebody with 5000 recent calls, from its making until it is drawn on the screen, beside
// that of somebody with none. It may come 1.2 times as late.

#include <benchmark/benchmark.h>

#include "ui/main/test_main_window.h"
#include "ui/toolkit/test_signals.h"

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
    void close() {
        close_window();
        draw();
    }
    void open() {
        signal_count_t mapped("map-event"); // by the window manager
        open_again();
        while (mapped.value == 0)
            gtk_main_iteration();
        draw();
    }

private:
    static void draw() {
        test_windows().thread.show_changes();
        gdk_window_process_all_updates();
        gdk_flush();
    }
    void TestBody() override {}
};

void open_window(benchmark::State& state, uint32_t calls) {
    user_t user(calls);
    for (auto _ : state) {
        state.PauseTiming();
        user.close();
        state.ResumeTiming();
        user.open();
    }
}
BENCHMARK_CAPTURE(open_window, ours, 5000)->Unit(benchmark::kMillisecond)->Repetitions(25);
BENCHMARK_CAPTURE(open_window, plain, 0)->Unit(benchmark::kMillisecond)->Repetitions(25);

} // namespace
} // namespace app
