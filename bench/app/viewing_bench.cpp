#include <benchmark/benchmark.h>

#include "../../tests/test_people.h"
#include "../../tests/test_viewer.h"
#include "film.h"
#include "show_frame.h"

// How long it takes from a key to the picture that shows it, in a terminal on another computer: through both
// services and the other one's backend, X server and terminal. The plain one is a small record that the same
// backend answers, over the same road. And the whole way, through the viewer's windows: from the key on his
// keyboard to his screen. They may add a frame, 17 ms. And once more while the host records the session, and
// over a line of 2 Mbit/s while a film begins beside the terminal. It needs root.

namespace app {
namespace {

// Somebody who presses a key, and waits for what comes of it.
struct hand_t {
    std::function<void(bool is_down)> press;
    std::function<bool(uint32_t ms)> sees_change; // within that time
    std::function<void()> begin = [] {};          // his first key has worked
};

// The times in microseconds, a line for each.
std::string measure(const hand_t& hand, uint32_t delay) {
    const auto press = [&] {
        while (hand.sees_change(100 + 2 * delay)) { // until the terminal is still
        }
        const stopwatch_t watch;
        hand.press(true);
        const bool has_changed = hand.sees_change(1000);
        const int64_t time = watch.elapsed();
        hand.press(false);
        return has_changed ? std::to_string(time) + "\n" : "";
    };
    std::string times;
    if (!eventually([&] { return !press().empty(); })) // the terminal has the keyboard now
        return times;
    hand.begin();
    for (int turn = 0; turn < 60; ++turn)
        times += press();
    return times;
}

enum class way_t { echo, session, windows, recorded, beside_film };

// The part of the other screen where the terminal is.
std::string terminal_pixels(test_view_t& view) {
    std::string pixels;
    const ref_ptr<remote_picture_t> picture = view.picture();
    if (picture)
        picture->read([&](const surface_t& seen, const block_map_t&) {
            for (int32_t y = 640; y < std::min(seen.height(), 768); ++y)
                pixels.append(reinterpret_cast<const char*>(seen.pixel(740, y)), size_t{280} * 4);
        });
    return pixels;
}

void play_film(const std::string& display_name, const std::string& begin) {
    constexpr extent_t size = {640, 360};
    Display* const display = XOpenDisplay(display_name.c_str());
    XSetWindowAttributes attributes = {};
    attributes.override_redirect = True;
    const Window window = XCreateWindow(display,
                                        DefaultRootWindow(display),
                                        20,
                                        40,
                                        size.width,
                                        size.height,
                                        0,
                                        CopyFromParent,
                                        InputOutput,
                                        nullptr,
                                        CWOverrideRedirect,
                                        &attributes);
    film_t film;
    std::vector<surface_t> frames;
    for (uint32_t i = 0; i < 90; ++i)
        frames.push_back(film.frame(size, i));
    while (access(begin.c_str(), F_OK) != 0)
        sleep_ms(5);
    XMapRaised(display, window);
    for (size_t i = 0;; ++i) {
        show_frame(display, window, frames[i % frames.size()]);
        sleep_ms(33);
    }
}

// Without windows, in a process on the viewer's computer.
std::string measure_session(const person_t& viewer, const std::string& address, uint32_t delay, way_t way) {
    become(test_machine_t::anna, "anna", viewer.desktop.display());
    test_frontend_t frontend;
    test_view_t view;
    auto session = frontend.call(view, {.address = address, .password = {}});
    std::string times;
    if (view.has_heard("state 4")) {
        eventually([&] { return session->permission_state(permission_id_t::input).is_enabled(); });
        const std::vector<view_key_event_t> key = key_events("x");
        hand_t hand = {[&](bool is_down) {
                           frontend.on_ui(
                               [&] { session->input().send_key(is_down ? key.front() : key.back()); });
                       },
                       [&](uint32_t ms) {
                           const uint64_t shown = view.shown();
                           return view.wait_for_picture(shown, ms) > shown;
                       }};
        std::string seen;
        if (way == way_t::beside_film) {
            hand.begin = [] { write_file("/tmp/film", ""); };
            hand.sees_change = [&](uint32_t ms) {
                const uint64_t end = monotonic_ms() + ms;
                for (uint64_t shown = 0; monotonic_ms() < end; shown = view.wait_for_picture(shown, 5)) {
                    const std::string before = std::exchange(seen, terminal_pixels(view));
                    if (seen != before)
                        return true;
                }
                return false;
            };
        }
        if (way == way_t::echo)
            hand = {[&](bool is_down) {
                        if (is_down)
                            frontend.on_ui(
                                [&] { session->request_permission(permission_id_t::privacy_feature, true); });
                    },
                    [&](uint32_t ms) { return view.has_heard("notice kl.dlg.privacy_failed.title", ms); }};
        times = measure(hand, delay);
    }
    frontend.end(session);
    return times;
}

// The part of somebody's screen where he sees the other one's terminal.
class seen_terminal_t {
public:
    explicit seen_terminal_t(const person_t& viewer)
        : display_(XOpenDisplay(viewer.desktop.display().c_str())) {}
    ~seen_terminal_t() { XCloseDisplay(display_); }
    seen_terminal_t(const seen_terminal_t&) = delete;
    seen_terminal_t& operator=(const seen_terminal_t&) = delete;

    void press(bool is_down) const {
        XTestFakeKeyEvent(display_, XKeysymToKeycode(display_, XK_x), is_down, 0);
        XSync(display_, 0);
    }
    bool changes(uint32_t ms) {
        const uint64_t end = monotonic_ms() + ms;
        do {
            const std::string before = std::exchange(seen_, pixels());
            if (seen_ != before)
                return true;
            usleep(500); // the server draws, too
        } while (monotonic_ms() < end);
        return false;
    }

private:
    std::string pixels() const {
        XImage* const image =
            XGetImage(display_, DefaultRootWindow(display_), 745, 655, 210, 105, AllPlanes, ZPixmap);
        std::string pixels(image->data, size_t{105} * image->bytes_per_line);
        XDestroyImage(image);
        return pixels;
    }

    Display* const display_;
    std::string seen_;
};

void run(benchmark::State& state, way_t way) {
    const auto delay = static_cast<uint32_t>(state.range(0));
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t line = viewer.machine.run([&] {
        const slow_line_t slow(
            7071, "10.0.0.2", {.delay_ms = delay / 2, .bytes_per_ms = way == way_t::beside_film ? 250u : 0u});
        pause();
    });
    if (way == way_t::recorded)
        host.machine.output(
            "mkdir -p ~/.kelvane; echo kl.recording.auto_start.incoming=1 >>~/.kelvane/user.conf",
            test_machine_t::anna);
    viewer.open_window();
    host.open_window();
    host.open_paper();
    viewer.own_address();
    host.own_address();

    const std::string address = delay ? "127.0.0.1:7071" : "10.0.0.2";
    std::string times;
    if (way == way_t::windows) {
        viewer.call(address);
        host.desktop.click("Accept");
        viewer.wait_until_in();
        host.turn_to("paper");
        seen_terminal_t terminal(viewer);
        times = measure({[&](bool is_down) { terminal.press(is_down); },
                         [&](uint32_t ms) { return terminal.changes(ms); }},
                        delay);
    } else {
        child_process_t session = viewer.machine.run(
            [&] { write_file("/tmp/times", measure_session(viewer, address, delay, way)); });
        std::optional<child_process_t> film;
        if (way == way_t::beside_film)
            film.emplace([&] {
                play_film(host.desktop.display(), viewer.machine.file("/tmp/film"));
                return 0;
            });
        host.desktop.click("Accept");
        host.turn_to("paper");
        session.wait();
        times = read_file(viewer.machine.file("/tmp/times"));
    }

    if (way == way_t::recorded && host.machine.output("find /home/anna -name '*.kelvane'").empty())
        return state.SkipWithError("no recording");
    std::vector<double> sorted;
    std::istringstream lines(times);
    for (double time = 0; lines >> time;)
        sorted.push_back(time / 1e6);
    if (sorted.empty())
        return state.SkipWithError("no session");
    std::ranges::sort(sorted);
    state.counters["95%_ms"] = sorted[sorted.size() * 95 / 100] * 1000;
    state.counters["worst_ms"] = sorted.back() * 1000;
    for (auto _ : state)
        state.SetIterationTime(sorted[sorted.size() / 2]);
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    one->ArgName("delay_ms")->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(run, picture, way_t::session)
    ->Name("key_to_picture/ours")
    ->Apply(configure)
    ->Arg(0)
    ->Arg(50);
BENCHMARK_CAPTURE(run, echo, way_t::echo)->Name("key_to_picture/plain")->Apply(configure)->Arg(0)->Arg(50);
BENCHMARK_CAPTURE(run, windows, way_t::windows)
    ->Name("key_to_picture/windows")
    ->Apply(configure)
    ->Arg(0)
    ->Arg(50);
BENCHMARK_CAPTURE(run, recorded, way_t::recorded)
    ->Name("key_to_recorded_picture/ours")
    ->Apply(configure)
    ->Arg(0)
    ->Arg(50);
BENCHMARK_CAPTURE(run, unrecorded, way_t::session)
    ->Name("key_to_recorded_picture/plain")
    ->Apply(configure)
    ->Arg(0)
    ->Arg(50);
BENCHMARK_CAPTURE(run, film, way_t::beside_film)
    ->Name("key_to_picture_beside_film")
    ->Apply(configure)
    ->Arg(50);

} // namespace
} // namespace app
