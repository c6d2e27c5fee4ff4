// What a viewer costs the computer that is seen while nothing happens there: the processor time of this
// process and of its X server, in a minute with a viewer and in one without.

#include <benchmark/benchmark.h>

#include <ctime>

#include "base/system/clocks.h"
#include "desktop/test_bus.h"
#include "security/test_installation.h"
#include "session/host/test_host.h"

namespace app {
namespace {

constexpr uint32_t settling_ms = 5000; // until the first picture is there in full quality

double processor_ms(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}

void still_screen(benchmark::State& state) {
    const test_bus_t bus; // without one, it would be looked for again and again
    const test_installation_t installation;
    config_store_t settings;
    installation.start_administrator(settings);
    const test_desktop_t desktop({1920, 1080});
    test_host_t host(settings);
    std::unique_ptr<test_visitor_t> viewer;
    if (state.range(0)) {
        viewer = host.connect();
        viewer->enter_with("_full_access");
        if (!viewer->wait_for<peer::batch_t>())
            return state.SkipWithError("no picture");
    }
    sleep_ms(settling_ms);
    clockid_t servers = 0;
    clock_getcpuclockid(desktop.server_pid(), &servers);
    double own = 0, server = 0;
    for ([[maybe_unused]] const auto _ : state) {
        own = processor_ms(CLOCK_PROCESS_CPUTIME_ID);
        server = processor_ms(servers);
        sleep_ms(60000);
        own = processor_ms(CLOCK_PROCESS_CPUTIME_ID) - own;
        server = processor_ms(servers) - server;
    }
    state.counters["own_ms"] = own;
    state.counters["server_ms"] = server;
}
BENCHMARK(still_screen)
    ->ArgName("viewers")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(1)
    ->Repetitions(1) // two minutes are enough
    ->Unit(benchmark::kSecond);

} // namespace
} // namespace app
