#include <benchmark/benchmark.h>

#include "../../tests/test_viewer.h"
#include "base/processes/process.h"

// How long it takes from a key to the picture that shows it, in a terminal on another computer: through both
// services and the other one's backend, X server and terminal. The plain one is a small record that the same
// backend answers, over the same road. It needs root, and the program: build `kelvane`, too.
namespace app {
namespace {

constexpr char display[] = ":5";
constexpr char password[] = "open sesame";

std::string program() {
    return std::string(exe_location().directory.c_str()) + "/../src/app/kelvane";
}

// Whether the other computer's terminal changes within that time. It stands beside the window that tells who
// is here, in which a clock runs.
bool shows_change(test_view_t& view, uint32_t ms) {
    constexpr uint32_t first_column = 512 / block_size;
    bool has_changed = false;
    const auto look = [&](const surface_t&, const block_map_t& changed) {
        for (uint32_t row = 0; row < changed.rows(); ++row) {
            const auto marks = std::span(changed.row(row), changed.columns()).subspan(first_column);
            has_changed |= std::ranges::any_of(marks, [](uint8_t mark) { return mark != 0; });
        }
    };
    for (const uint64_t end = monotonic_ms() + ms;;) {
        const uint64_t shown = view.shown(), now = monotonic_ms();
        if (const auto picture = view.picture())
            picture->read(look);
        if (has_changed || now >= end)
            return has_changed;
        (void)view.wait_for_picture(shown, static_cast<uint32_t>(end - now));
    }
}

// Both computers. The sessions run in a process on the viewer's machine, which writes its times into a file.
void measure(benchmark::State& state, bool is_echo) {
    const auto delay = static_cast<uint32_t>(state.range(0));
    const test_machine_t viewer, host;
    test_machine_t::join(viewer, "10.0.0.1", host, "10.0.0.2");
    const auto start = [](const test_machine_t& machine, std::vector<std::string> arguments) {
        return machine.start({.arguments = std::move(arguments),
                              .environment = {std::string("DISPLAY=") + display},
                              .user_id = test_machine_t::anna,
                              .output = "/dev/null"});
    };
    std::vector<child_process_t> processes;
    for (const test_machine_t* const machine : {&viewer, &host}) {
        processes.push_back(
            start(*machine, {"Xvfb", display, "-screen", "0", "1280x800x24", "-noreset", "-ac"}));
        eventually([&] { return machine->output("ls /tmp/.X11-unix/X5 2>/dev/null") != ""; });
    }
    host.run([] {
            become(test_machine_t::anna, "anna", display);
            set_password(password);
        })
        .wait();
    for (const test_machine_t* const machine : {&viewer, &host}) {
        processes.push_back(start(*machine, {program(), "--local-service"}));
        eventually([&] { return machine->output("ss -Hltn 'sport = 7070'") != ""; });
    }
    processes.push_back(start(host, {"xterm", "-geometry", "80x24+512+0", "-e", "cat"}));

    viewer
        .run([&] {
            become(test_machine_t::anna, "anna", display);
            const slow_line_t line(7071, "10.0.0.2", {.delay_ms = delay / 2});
            test_frontend_t frontend;
            test_view_t view;
            auto session =
                frontend.call(view, {.address = delay ? "127.0.0.1:7071" : "10.0.0.2", .password = password});
            if (!view.has_heard("state 4"))
                return;
            // Over the terminal, which takes the keys then.
            eventually([&] { return session->permission_state(permission_id_t::input).is_enabled(); });
            frontend.on_ui([&] { session->send_pointer({.place = {600, 50}}); });
            const std::vector<view_key_event_t> key = key_events("x");
            std::string times;
            for (int turn = 0; turn < 60; ++turn) {
                while (shows_change(view, 100 + 2 * delay)) { // until the terminal is still
                }
                const stopwatch_t watch;
                if (is_echo) {
                    frontend.on_ui(
                        [&] { session->request_permission(permission_id_t::privacy_feature, false); });
                    (void)view.has_heard("event 13");
                } else {
                    frontend.on_ui([&] { session->send_key(key.front()); });
                    if (!shows_change(view, 5000))
                        return;
                }
                times += std::to_string(watch.elapsed()) + "\n";
                frontend.on_ui([&] { session->send_key(key.back()); });
            }
            write_file("/tmp/times", times);
            frontend.end(session);
        })
        .wait();

    std::istringstream file(read_file(viewer.file("/tmp/times")));
    std::vector<double> times;
    for (double time = 0; file >> time;)
        times.push_back(time / 1e6);
    if (times.empty())
        return state.SkipWithError("no session");
    std::ranges::sort(times);
    state.counters["worst_ms"] = times.back() * 1000;
    for (auto _ : state)
        state.SetIterationTime(times[times.size() / 2]);
}

void key_to_picture(benchmark::State& state) {
    measure(state, false);
}
void echo(benchmark::State& state) {
    measure(state, true);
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
BENCHMARK(key_to_picture)->Name("key_to_picture/ours")->Apply(configure);
BENCHMARK(echo)->Name("key_to_picture/plain")->Apply(configure);

} // namespace
} // namespace app
