// A window with 100,000 rows or 10,000 tiles, from its making until it is drawn, beside the same with a
// hundred; and a step of its resize. It may take twice as long.

#include <benchmark/benchmark.h>
#include <gtk/gtk.h>

#include <numeric>

#include "base/test_desktop.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/long_list.h"
#include "ui/toolkit/tile_view.h"
#include "ui/toolkit/type_icons.h"
#include "ui/toolkit/window.h"

namespace {

using namespace app;

struct windows_t {
    test_desktop_t desktop{{1280, 1000}};
    gtk_thread_t thread;
};
windows_t& windows() {
    static windows_t windows;
    return windows;
}

string_t name(uint32_t row) {
    return string_t("name ") + string_t(std::to_string(row));
}
std::vector<row_key_t> keys(uint32_t count) {
    std::vector<row_key_t> result(count);
    std::iota(result.begin(), result.end(), 1);
    return result;
}

std::unique_ptr<widget_t> make_list(uint32_t count) {
    auto list = std::make_unique<long_list_t>(
        list_style_t{.columns = {{.title = "Name", .grows = true}, {.title = "Size", .is_number = true}},
                     .has_titles = true},
        list_source_t{.text = [](uint32_t row, uint32_t) { return name(row); },
                      .picture = [](uint32_t) { return text_file_icon(16); }});
    list->show(keys(count));
    return list;
}
std::unique_ptr<widget_t> make_tiles(uint32_t count) {
    auto tiles =
        std::make_unique<tile_view_t>(tile_style_t{},
                                      tile_source_t{.paint =
                                                        [](cell_painter_t& to, const tile_look_t& look) {
                                                            to.draw({"monitor", 64}, {70, 30});
                                                            to.write(name(look.tile), {10, 130, 210, 170});
                                                        },
                                                    .name = name});
    tiles->show(keys(count));
    return scroll_area(std::move(tiles));
}

void open_window(benchmark::State& state, std::unique_ptr<widget_t> (*make)(uint32_t), uint32_t count) {
    gtk_thread_t& thread = windows().thread;
    for (auto _ : state) {
        window_t window({.title = "list", .size = {900, 700}}, make(count));
        window.show();
        thread.show_changes();
        gdk_window_process_all_updates();
        gdk_flush();
    }
}

void resize_window(benchmark::State& state, std::unique_ptr<widget_t> (*make)(uint32_t), uint32_t count) {
    gtk_thread_t& thread = windows().thread;
    window_t window({.title = "list", .size = {900, 700}}, make(count));
    window.show();
    thread.show_changes();
    int width = 900;
    for (auto _ : state) {
        width = width == 600 ? 900 : width - 10;
        gtk_window_resize(GTK_WINDOW(window.gtk()), width, 700);
        gdk_flush();
        thread.show_changes();
        gdk_window_process_all_updates();
    }
}

BENCHMARK_CAPTURE(open_window, list, make_list, 100000)
    ->Name("100000_rows/ours")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(open_window, short_list, make_list, 100)
    ->Name("100000_rows/plain")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(open_window, tiles, make_tiles, 10000)
    ->Name("10000_tiles/ours")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(open_window, few_tiles, make_tiles, 100)
    ->Name("10000_tiles/plain")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(resize_window, tiles, make_tiles, 10000)
    ->Name("resize_tiles/ours")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(resize_window, few, make_tiles, 100)
    ->Name("resize_tiles/plain")
    ->Unit(benchmark::kMillisecond);

} // namespace
