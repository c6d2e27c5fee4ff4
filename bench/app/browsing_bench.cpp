/* Somebody looks into a folder with 100,000 files on another computer, over a line of 20 Mbit/s, and fetches
10,000 small ones into the folder that he sees: through the windows of the whole program, by pointer and keys.
How soon the first show, and for how long his window is busy at worst. For that it is asked without a pause
what it shows, which its own thread answers; the plain one is asked while nothing happens. It needs root. */

#include <benchmark/benchmark.h>

#include "../../tests/test_people.h"

namespace app {
namespace {

constexpr uint32_t anna = test_machine_t::anna;

class browsing_t {
public:
    // The host's home has the folder "many", and the viewer's "here".
    explicit browsing_t(const std::string& make_files) {
        test_machine_t::join(viewer_.machine, "10.0.0.1", host_.machine, "10.0.0.2");
        viewer_.machine.output("mkdir ~/here", anna);
        host_.machine.output("mkdir ~/many && cd ~/many && " + make_files, anna);
        for (const person_t* const person : {&viewer_, &host_})
            person->machine.output("tc qdisc add dev $(ip -br link | grep -o '^cable[0-9]*') root tbf "
                                   "rate 20mbit burst 16k latency 50ms");
        viewer_.open_window();
        host_.open_window();
        const std::string address = host_.own_address();
        desktop.wait_for("Remote Device");
        viewer_.turn_to("Kelvane");
        desktop.press("ctrl+a");
        desktop.type(address);
        desktop.click("Browse files");
        host_.desktop.click("Accept");
        middle_ = desktop.wait_for("Download").place.left - 50;
        desktop.click(wait_for_row("many", false));
    }

    // How long it takes until a row begins so, and its place.
    point_t wait_for_row(const std::string& start, bool is_here) {
        std::optional<point_t> found;
        if (!eventually([&] {
                for (const auto& shown : look())
                    if (!found && shown.text.starts_with(start) && (shown.place.left < middle_) == is_here)
                        found = shown.place.center();
                return found.has_value();
            }))
            throw std::runtime_error("no row " + start);
        return *found;
    }
    double time_until(const std::string& row) {
        const stopwatch_t watch;
        wait_for_row(row, false);
        return static_cast<double>(watch.elapsed()) / 1000;
    }
    std::vector<test_desktop_t::shown_t> look() {
        const stopwatch_t watch;
        std::vector<test_desktop_t::shown_t> shown = desktop.shown();
        longest_ms_ = std::max(longest_ms_, static_cast<double>(watch.elapsed()) / 1000);
        return shown;
    }
    // The longest wait since the last call, and in half a second after this.
    double longest_wait(const std::function<void()>& act = {}) {
        if (act) {
            longest_ms_ = 0;
            act();
        }
        for (const stopwatch_t watch; act && watch.elapsed() < 500'000;)
            look();
        return std::exchange(longest_ms_, 0);
    }
    point_t title(const std::string& text) {
        for (const auto& shown : look())
            if (shown.text == text && shown.place.left > middle_)
                return shown.place.center();
        throw std::runtime_error("no title " + text);
    }

private:
    person_t viewer_, host_;

public:
    test_desktop_t& desktop = viewer_.desktop;

private:
    int32_t middle_ = 0;
    double longest_ms_ = 0;
};

void look_into(benchmark::State& state) {
    for (auto _ : state) {
        browsing_t person("seq -f 'file %05.0f' 0 99999 | tr '\\n' '\\0' | xargs -0 touch");
        test_desktop_t& desktop = person.desktop;
        state.counters["plain_wait_ms"] = person.longest_wait([] {});
        desktop.press("Return");
        state.SetIterationTime(person.time_until("file") / 1000);
        desktop.press("BackSpace"); // and back, while the others arrive
        state.counters["back_ms"] = person.time_until("many");
        desktop.press("Return");
        const stopwatch_t watch;
        person.time_until("file");
        for (bool has_all = false; !has_all; sleep_ms(100)) {
            desktop.press("End");
            for (const auto& shown : person.look())
                has_all |= shown.text.starts_with("file 99999");
        }
        state.counters["last_ms"] = static_cast<double>(watch.elapsed()) / 1000;
        for (const stopwatch_t rest; rest.elapsed() < 2'000'000;)
            person.look();
        state.counters["arrive_wait_ms"] = person.longest_wait();
        state.counters["scroll_ms"] = person.longest_wait([&] { desktop.press("Prior"); });
        const point_t size = person.title("Size"), name = person.title("Name");
        state.counters["sort_ms"] = std::max(person.longest_wait([&] { desktop.click(size); }),
                                             person.longest_wait([&] { desktop.click(name); }));
        state.counters["select_all_ms"] = person.longest_wait([&] { desktop.press("ctrl+a"); });
        state.counters["find_ms"] = person.longest_wait([&] { desktop.type("file 7"); });
        person.wait_for_row("file 7", false);
    }
}

void fetch(benchmark::State& state) {
    for (auto _ : state) {
        browsing_t person("for i in $(seq 10000); do echo $i >$i; done");
        test_desktop_t& desktop = person.desktop;
        desktop.press("Return");
        person.time_until("1");
        desktop.press("ctrl+a");
        desktop.click(person.wait_for_row("here", true));
        desktop.press("Return");
        eventually([&] {
            return std::ranges::none_of(desktop.shown(),
                                        [](const auto& shown) { return shown.text.starts_with("here, "); });
        });
        person.longest_wait();
        const stopwatch_t watch;
        desktop.click("Download");
        eventually([&] {
            return std::ranges::any_of(
                person.look(), [](const auto& shown) { return shown.text.ends_with("Finished (Download)"); });
        });
        state.SetIterationTime(static_cast<double>(watch.elapsed()) / 1e6);
        state.counters["longest_wait_ms"] = person.longest_wait();
    }
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    one->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK(look_into)->Name("100,000 files/first")->Apply(configure);
BENCHMARK(fetch)->Name("10,000 files/fetched")->Apply(configure);

} // namespace
} // namespace app
