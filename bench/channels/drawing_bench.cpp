#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <fstream>
#include <random>

#include "channels/whiteboard/drawing_board.h"
#include "display/test_program_window.h"

// What it costs the computer that somebody draws a long line over a 4K screen with a hundred drawings on it:
// the processor time of the X server, the compositing manager and this process together. The plain program
// draws the same lines into a window of its own.
namespace app {
namespace {

constexpr extent_t screen_size{3840, 2160};
constexpr int steps = 500;
constexpr uint32_t pause_ms = 8; // so often a viewer's pointer tells its place

double own_seconds() {
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    const auto seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return seconds(used.ru_utime) + seconds(used.ru_stime);
}
double seconds_of(int pid) {
    std::ifstream file("/proc/" + std::to_string(pid) + "/stat");
    std::string text;
    std::getline(file, text);
    std::istringstream fields(text.substr(text.rfind(')') + 2));
    double user = 0, system = 0;
    for (int field = 3; field < 16 && fields >> text; ++field) {
        if (field == 14)
            user = std::stod(text);
        if (field == 15)
            system = std::stod(text);
    }
    return (user + system) / static_cast<double>(sysconf(_SC_CLK_TCK));
}

point_t place(int step) { // over and over the screen, as somebody scribbles
    return {200 + step * 7 % 3400, 1000 + static_cast<int>(800 * std::sin(step / 9.0))};
}

// Draws at the pace of a hand, and measures that.
template <class Draw>
double measure(const test_desktop_t& desktop, const child_process_t& manager, Draw draw) {
    sleep_ms(1000); // until what came before has been painted
    const auto all = [&] {
        return own_seconds() + seconds_of(desktop.server_pid()) + seconds_of(manager.pid());
    };
    const double before = all();
    for (int step = 0; step < steps; ++step) {
        draw(step);
        sleep_ms(pause_ms);
    }
    sleep_ms(100);
    return all() - before;
}

std::vector<rect_t> hundred_places() {
    std::minstd_rand random(1);
    std::vector<rect_t> places;
    for (int i = 0; i < 100; ++i) {
        const point_t corner{static_cast<int>(random() % 3200), static_cast<int>(random() % 1600)};
        places.push_back({corner, {300, 200}});
    }
    return places;
}

double draw_ours(const test_desktop_t& desktop, const child_process_t& manager) {
    x_dispatcher_t x11(desktop.display().c_str());
    overlay_screen_t overlays(x11);
    screen_t screen(x11);
    drawing_board_t board(overlays, screen);
    constexpr color_t color{255, 0, 0, 119};
    const uint32_t viewer = board.add_viewer();
    uint8_t tool = 1;
    x11.send([&] {
        for (const rect_t& at : hundred_places()) {
            board.begin_shape(viewer, whiteboard_tool_t{tool}, color, at.top_left());
            board.add_point(viewer, at.top_left());
            board.add_point(viewer, {at.right, at.bottom});
            board.end_stroke(viewer);
            tool = static_cast<uint8_t>(tool % 8 + 1);
        }
        board.begin_shape(viewer, whiteboard_tool_t::free_hand, color, place(0));
    });
    return measure(
        desktop, manager, [&](int step) { x11.post([&, step] { board.add_point(viewer, place(step)); }); });
}

double draw_plainly(const test_desktop_t& desktop, const child_process_t& manager) {
    const test_program_window_t window(desktop, rect_t(screen_size), 0xffffff);
    Display* const display = XOpenDisplay(desktop.display().c_str());
    XGCValues values{};
    values.foreground = 0xff0000;
    values.line_width = 2;
    const GC context = XCreateGC(display, window.id(), GCForeground | GCLineWidth, &values);
    const double seconds = measure(desktop, manager, [&](int step) {
        const point_t from = place(std::max(step - 1, 0)), to = place(step);
        XDrawLine(display, window.id(), context, from.x, from.y, to.x, to.y);
        XFlush(display);
    });
    XFreeGC(display, context);
    XCloseDisplay(display);
    return seconds;
}

void drawing(benchmark::State& state, const char* manager_name) {
    log_set_file_path("/dev/null");
    test_desktop_t desktop(screen_size);
    const child_process_t manager = desktop.start({manager_name});
    sleep_ms(1000);
    for (auto _ : state) {
        const double plain = draw_plainly(desktop, manager);
        const double ours = draw_ours(desktop, manager);
        state.counters["plain_ms"] = plain * 1000;
        state.counters["ratio"] = ours / plain;
        state.SetIterationTime(ours);
    }
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    one->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(drawing, picom, "picom")->Apply(configure);
BENCHMARK_CAPTURE(drawing, xcompmgr, "xcompmgr")->Apply(configure);

} // namespace
} // namespace app
