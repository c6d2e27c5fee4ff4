// The main window with its settings, from its making until it is drawn: with all pages beside one with the
// first page alone (and "About", which nobody can leave out). It may come 1.2 times as late: a page is made
// when it is first shown.

#include <benchmark/benchmark.h>
#include <gdk/gdk.h>

#include "ui/main/test_main_window.h"
#include "ui/settings/pages.h"

namespace app {
namespace {

class user_t final : public main_window_test_t {
public:
    explicit user_t(bool has_all) {
        for (const settings_row_t& row : settings_rows()) {
            for (const char* const key : row.switches) {
                if (!has_all && row.number != settings_number::interface &&
                    std::string_view(key).starts_with("kl.ui.cfg_enable_"))
                    settings.put(layer_id_t::system, key, "false");
            }
        }
    }
    void open_and_draw() {
        open_again();
        window().show_page(main_page_kind_t::settings);
        test_windows().thread.show_changes();
        gdk_window_process_all_updates();
        gdk_flush();
    }

private:
    void TestBody() override {}
};

void open_settings(benchmark::State& state, bool has_all) {
    user_t user(has_all);
    for (auto _ : state)
        user.open_and_draw();
}
BENCHMARK_CAPTURE(open_settings, ours, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(open_settings, plain, false)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace app
