// A text that a viewer has typed on this computer, until a terminal has read it, beside the same text by
// "xdotool type" with its own pause of 12 ms: the time, and how many bytes came out wrong. The
// second text has characters that no key of this keyboard has.

#include <benchmark/benchmark.h>

#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "input/input_receiver.h"

namespace {

using namespace app;

std::string text(bool is_unusual) {
    std::string result;
    for (int i = 0; i < 20; ++i)
        result += is_unusual ? "Grüße, Привет, čaj, ελλάδα " : "The quick brown fox (2 dogs) ";
    return result;
}

class terminal_t {
public:
    terminal_t() {
        log_set_file_path("/dev/null");
        desktop.start_window_manager();
        program_.emplace(desktop.start({"xterm",
                                        "-u8",
                                        "-T",
                                        "reader",
                                        "-e",
                                        "sh",
                                        "-c",
                                        "stty raw -echo; exec cat > " + desktop.path("typed")},
                                       {"LC_ALL=C.UTF-8"}));
        desktop.wait_for_window("reader");
        eventually([&] {
            desktop.type("a");
            sleep_ms(50);
            return !typed().empty();
        });
        forget();
    }
    std::string typed() const { return read_file(desktop.path("typed").c_str()).substr(start_); }
    void forget() { start_ += typed().size(); }

    test_desktop_t desktop{{800, 600}};

private:
    std::optional<child_process_t> program_;
    size_t start_ = 0;
};

void measure(benchmark::State& state, terminal_t& terminal,
             const callable_t<void(const std::string&)>& type) {
    const std::string wanted = text(state.range(0));
    double wrong = 0;
    for (auto _ : state) {
        type(wanted);
        const uint64_t end = monotonic_ms() + 3000; // what is lost never comes
        while (terminal.typed().size() < wanted.size() && monotonic_ms() < end)
            sleep_ms(1);
        const std::string typed = terminal.typed();
        for (size_t i = 0; i < wanted.size(); ++i)
            wrong += i >= typed.size() || typed[i] != wanted[i];
        terminal.forget();
    }
    state.counters["bytes wrong"] = benchmark::Counter(wrong, benchmark::Counter::kAvgIterations);
    state.counters["bytes"] = static_cast<double>(wanted.size());
}

void ours(benchmark::State& state) {
    terminal_t terminal;
    x_dispatcher_t x11(terminal.desktop.display().c_str());
    input_injector_t injector(x11);
    const local_input_monitor_t local_input(x11);
    input_receiver_t receiver(x11, injector, local_input, [](const peer::record_t&) {});
    receiver.allow_input(true);
    const std::vector<record_handler_t> handlers = receiver.record_handlers();
    measure(state, terminal, [&](const std::string& wanted) {
        const auto record = make_ref<peer::text_t>();
        record->text = wanted;
        for (const record_handler_t& handler : handlers) {
            if (handler.type == record->type())
                handler.call(record);
        }
    });
}

void xdotool(benchmark::State& state) {
    terminal_t terminal;
    measure(state, terminal, [&](const std::string& wanted) {
        terminal.desktop.run({"xdotool", "type", "--", wanted});
    });
}

void settings(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgName("unusual")->Arg(0)->Arg(1)->UseRealTime()->Iterations(1)->Unit(
        benchmark::kMillisecond);
}
BENCHMARK(ours)->Apply(settings);
BENCHMARK(xdotool)->Apply(settings);

} // namespace
