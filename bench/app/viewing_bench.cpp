#include <benchmark/benchmark.h>

#include "../../tests/test_people.h"
#include "../../tests/test_viewer.h"

// How long it takes from a key to the picture that shows it, in a terminal on another computer: through both
// services and the other one's backend, X server and terminal. The plain one is a small record that the same
// backend answers, over the same road. And the whole way, through the viewer's windows: from the key on his
// keyboard to his screen. They may add a frame, 17 ms. And once more while the host records the session. It
// needs root.
namespace app {
namespace {

// Somebody who presses a key, and waits for what comes of it.
struct hand_t {
    std::function<void(bool is_down)> press;
    std::function<bool(uint32_t ms)> sees_change; // within that time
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
    for (int turn = 0; turn < 60; ++turn)
        times += press();
    return times;
}

// Without windows, in a process on the viewer's computer.
std::string measure_session(const person_t& viewer, const std::string& address, uint32_t delay,
                            bool is_echo) {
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
        if (is_echo)
            hand = {[&](bool is_down) {
                        if (is_down)
                            frontend.on_ui([&] {
                                session->request_permission(permission_id_t::privacy_feature, false);
                            });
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

enum class way_t { echo, session, windows, recorded };

void run(benchmark::State& state, way_t way) {
    const auto delay = static_cast<uint32_t>(state.range(0));
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t line = viewer.machine.run([&] {
        const slow_line_t slow(7071, "10.0.0.2", {.delay_ms = delay / 2});
        pause();
    });
    if (way == way_t::recorded)
        host.machine.output(
            "mkdir -p ~/.kelvane; echo kl.recording.auto_start.incoming=1 >~/.kelvane/user.conf",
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
            [&] { write_file("/tmp/times", measure_session(viewer, address, delay, way == way_t::echo)); });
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
    state.counters["worst_ms"] = sorted.back() * 1000;
    for (auto _ : state)
        state.SetIterationTime(sorted[sorted.size() / 2]);
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    one->Arg(0)
        ->Arg(50)
        ->ArgName("delay_ms")
        ->Iterations(1)
        ->Repetitions(1)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(run, picture, way_t::session)->Name("key_to_picture/ours")->Apply(configure);
BENCHMARK_CAPTURE(run, echo, way_t::echo)->Name("key_to_picture/plain")->Apply(configure);
BENCHMARK_CAPTURE(run, windows, way_t::windows)->Name("key_to_picture/windows")->Apply(configure);
BENCHMARK_CAPTURE(run, recorded, way_t::recorded)->Name("key_to_recorded_picture/ours")->Apply(configure);
BENCHMARK_CAPTURE(run, unrecorded, way_t::session)->Name("key_to_recorded_picture/plain")->Apply(configure);

} // namespace
} // namespace app
