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
    processes.push_back(start(host, {"xterm", "-e", "cat"}));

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
            frontend.on_ui([&] { session->send_pointer({.place = {50, 50}}); });
            std::string times;
            for (int turn = 0; turn < 60; ++turn) {
                for (uint64_t shown = view.shown(), next = 0;; shown = next) { // until the screen is still
                    next = view.wait_for_picture(shown, 100 + 2 * delay);
                    if (next == shown)
                        break;
                }
                const uint64_t shown = view.shown();
                const stopwatch_t watch;
                if (is_echo) {
                    frontend.on_ui(
                        [&] { session->request_permission(permission_id_t::privacy_feature, false); });
                    (void)view.has_heard("event 13");
                } else {
                    const view_key_event_t press = key_events("x").front();
                    frontend.on_ui([&] { session->send_key(press); });
                    (void)view.wait_for_picture(shown);
                }
                times += std::to_string(watch.elapsed()) + "\n";
                view_key_event_t release = key_events("x").back();
                frontend.on_ui([&] { session->send_key(release); });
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
