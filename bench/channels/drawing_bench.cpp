#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <fstream>
#include <random>

#include "channels/remote_pointer.h"
#include "channels/whiteboard/whiteboard.h"
#include "display/test_program_window.h"
#include "feature/test_feature_session.h"
#include "input/input_receiver.h"

// What it costs the computer that somebody draws a long line over a 4K screen with a hundred drawings on it:
// the processor time of the X server, the compositing manager and this process together. The plain program
// draws the same lines into a window of its own.
//
// And how long the local user's keys, and all else that needs the thread "x11", wait at worst while a hostile
// viewer draws and clicks as fast as he can. The plain one is a program that asks the X server something.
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
            board.begin_stroke(viewer, whiteboard_tool_t{tool}, color, at.top_left());
            board.add_point(viewer, at.top_left());
            board.add_point(viewer, {at.right, at.bottom});
            board.end_stroke(viewer);
            tool = static_cast<uint8_t>(tool % 8 + 1);
        }
        board.begin_stroke(viewer, whiteboard_tool_t::free_hand, color, place(0));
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

class hostile_viewer_t {
public:
    explicit hostile_viewer_t(const std::vector<record_handler_t>& handlers) : handlers_(handlers) {}

    void say_something() {
        switch (random_() % 16) {
        case 0: {
            const auto tool = make_ref<peer::whiteboard_tool_record_t>();
            tool->tool = whiteboard_tool_t(random_() % 12);
            return play(tool);
        }
        case 1: {
            const auto begin = make_ref<peer::whiteboard_begin_t>();
            begin->red = begin->alpha = static_cast<uint8_t>(random_());
            begin->x = x();
            begin->y = y();
            return play(begin);
        }
        case 2: {
            const auto end = make_ref<peer::whiteboard_end_t>();
            end->x = x();
            end->y = y();
            return play(end);
        }
        default:
            const auto pointer = make_ref<peer::pointer_t>();
            pointer->x = static_cast<uint16_t>(x());
            pointer->y = static_cast<uint16_t>(y());
            if (random_() % 2)
                pointer->buttons = peer::pointer_t::left_up;
            return play(pointer);
        }
    }

private:
    uint32_t x() { return random_() % static_cast<uint32_t>(screen_size.width); }
    uint32_t y() { return random_() % static_cast<uint32_t>(screen_size.height); }
    void play(const ref_ptr<packet_t>& record) {
        for (const record_handler_t& handler : handlers_) {
            if (handler.type == record->type())
                handler.call(record);
        }
    }

    const std::vector<record_handler_t> handlers_;
    std::minstd_rand random_;
};

// How long `ask` takes, again and again, in milliseconds.
template <class Ask>
std::vector<double> waits_of(const std::atomic<bool>& ends, Ask ask) {
    std::vector<double> waits;
    while (!ends) {
        const stopwatch_t time;
        ask();
        waits.push_back(static_cast<double>(time.elapsed()) / 1000);
        sleep_ms(1);
    }
    std::ranges::sort(waits);
    return waits;
}

void hostile(benchmark::State& state, const char* manager_name) {
    test_feature_session_t session(session_side_t::host, screen_size);
    session.monitor = rect_t(screen_size);
    session.state = peer::feature_state_t(11);
    x_dispatcher_t& x11 = session.process().x11;
    const test_program_window_t paper(session.desktop(), rect_t(screen_size), 0xffffff);
    const child_process_t manager = session.desktop().start({manager_name});
    x_dispatcher_t overlay_thread(session.desktop().display().c_str());
    overlay_screen_t overlays(overlay_thread);
    eventually([&] { return overlays.is_composited(); });
    screen_t screen(x11);
    input_injector_t injector(x11);
    const local_input_monitor_t local_input(x11);
    whiteboard_t board(session, overlays, std::make_shared<drawing_board_t>(overlays, screen));
    remote_pointer_t pointer(session, overlays, std::make_shared<remote_pointer_t::colors_t>());
    session.let_in(board);
    session.let_in(pointer);
    input_receiver_t input(x11, injector, local_input, [](const peer::record_t&) {});
    input.set_monitor(session.monitor);
    auto handlers = input.record_handlers();
    const auto more = input.add_guests({&board, &pointer});
    handlers.insert(handlers.end(), more.begin(), more.end());

    for (auto _ : state) {
        std::atomic<bool> ends = false;
        std::vector<double> ours, plain, before;
        std::thread calm([&] { before = waits_of(ends, [&] { x11.send([] {}); }); });
        sleep_ms(3000);
        ends = true;
        calm.join();
        ends = false;
        std::thread keys([&] { ours = waits_of(ends, [&] { x11.send([] {}); }); });
        std::thread program([&] {
            Display* const display = XOpenDisplay(session.desktop().display().c_str());
            plain = waits_of(ends, [&] { XSync(display, False); });
            XCloseDisplay(display);
        });
        hostile_viewer_t viewer(handlers);
        const stopwatch_t time;
        while (time.elapsed() < 10'000'000) {
            viewer.say_something();
            if (time.elapsed() % 16 == 0)
                usleep(20);
        }
        ends = true;
        keys.join();
        program.join();
        state.counters["without_him_ms"] = before.back();
        state.counters["plain_ms"] = plain.back();
        state.counters["plain_ms_99%"] = plain[plain.size() * 99 / 100];
        state.counters["ms_99%"] = ours[ours.size() * 99 / 100];
        state.SetIterationTime(ours.back() / 1000);
    }
    input.stop();
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    one->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(drawing, picom, "picom")->Apply(configure);
BENCHMARK_CAPTURE(drawing, xcompmgr, "xcompmgr")->Apply(configure);
BENCHMARK_CAPTURE(hostile, picom, "picom")->Name("longest_wait/picom")->Apply(configure);
BENCHMARK_CAPTURE(hostile, xcompmgr, "xcompmgr")->Name("longest_wait/xcompmgr")->Apply(configure);

} // namespace
} // namespace app
