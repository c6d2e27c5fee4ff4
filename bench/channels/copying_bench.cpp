/* Copies files from one computer to another: through a session of the whole program, and by rsync and scp
over ssh. A large file, and 10,000 small ones; over a cable, and where an answer takes 50 ms. Then how quick
keys are beside files, and beside a large text that somebody has copied. It needs root, rsync and
openssh-server. */

#include <benchmark/benchmark.h>

#include "../../tests/test_pair.h"
#include "../../tests/test_people.h"
#include "channels/files/files.h"
#include "thin_road.h"

// Its macros have short names.
#include <X11/extensions/XTest.h>

namespace app {
namespace {

constexpr char files_allowed[] = "kl.security.permission_profiles._default.permissions.file_manager=1\\n";

enum class way_t { ours, rsync, scp };

// Port 7070 of the host, from the viewer: directly, or over a line that takes its time.
struct way_there_t {
    way_there_t(const test_machine_t& viewer, uint32_t delay_ms)
        : address(delay_ms > 0 ? "127.0.0.1" : "10.0.0.2"), port(delay_ms > 0 ? "7071" : "7070") {
        if (delay_ms > 0) {
            line.emplace(viewer.run([delay_ms] {
                const slow_line_t slow(7071, "10.0.0.2", {.delay_ms = delay_ms / 2});
                pause();
            }));
        }
    }

    const std::string address, port;
    std::optional<child_process_t> line;
};

void make_files(const test_machine_t& viewer, const test_machine_t& host, bool is_large) {
    viewer.output("mkdir /tmp/to", anna);
    host.output(is_large
                    ? "mkdir -p /tmp/from/files && head -c 500000000 /dev/urandom >/tmp/from/files/large"
                    : "mkdir -p /tmp/from/files && cd /tmp/from/files && for d in $(seq 100); do mkdir $d; "
                      "head -c 400000 /dev/urandom | split -a 3 -b 4000 - $d/; done",
                anna);
}

bool has_all(const test_machine_t& viewer, const test_machine_t& host) {
    const auto sum = [](const test_machine_t& machine, const std::string& folder) {
        return machine.output("cd " + folder + " && find . -type f | LC_ALL=C sort | xargs cat | md5sum");
    };
    return sum(viewer, "/tmp/to/files") == sum(host, "/tmp/from/files");
}

double copy_by_ssh(way_t way, bool is_large, uint32_t delay_ms) {
    const test_machine_t viewer, host;
    test_machine_t::join(viewer, "10.0.0.1", host, "10.0.0.2");
    make_files(viewer, host, is_large);
    host.output("mkdir -p /run/sshd /tmp/ssh && ssh-keygen -q -t ed25519 -N '' -f /tmp/ssh/key");
    viewer.output("mkdir /tmp/ssh");
    std::filesystem::copy_file(host.file("/tmp/ssh/key").c_str(), viewer.file("/tmp/ssh/key").c_str());
    const child_process_t server = host.start({.arguments = {"/usr/sbin/sshd",
                                                             "-D",
                                                             "-p7070",
                                                             "-h/tmp/ssh/key",
                                                             "-oStrictModes=no",
                                                             "-oAuthorizedKeysFile=/tmp/ssh/key.pub",
                                                             "-oUsePAM=no"}});
    const way_there_t there(viewer, delay_ms);
    const std::string options =
        " -i /tmp/ssh/key -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null "
        "-o LogLevel=ERROR ";
    const std::string from = there.address + ":/tmp/from/files /tmp/to/";
    viewer.output("until ssh" + options + "-p " + there.port + " " + there.address +
                  " true; do sleep 0.1; done");
    const stopwatch_t watch;
    viewer.output(way == way_t::rsync ? "rsync -a -e 'ssh" + options + "-p " + there.port + "' " + from
                                      : "scp -q -p -r" + options + "-P " + there.port + " " + from);
    const int64_t time = watch.elapsed();
    return has_all(viewer, host) ? static_cast<double>(time) / 1e6 : 0;
}

// In a process on the viewer's computer.
double copy_in_session(const std::string& address) {
    become(anna, "anna", display);
    test_frontend_t frontend;
    test_view_t view;
    auto session = frontend.call(view, {.address = address, .password = password});
    if (!view.has_heard("state 4"))
        return 0;
    std::atomic<double> time = 0;
    std::atomic<int> opened = 0;
    file_call_t here, there, transfers;
    stopwatch_t watch;
    frontend.on_ui([&] {
        files_t& files = *session->find<files_t>();
        const auto open = [&](io_result_t result, const string_t&) { opened += result == io_ok; };
        here = files.here().open("/tmp/to", open);
        there = files.there().open("/tmp/from", open);
    });
    eventually([&] { return opened == 2; });
    frontend.on_ui([&] {
        files_t& files = *session->find<files_t>();
        transfers = files.transfers([&](const peer::transfer_t& transfer) {
            if (transfer.is_over())
                time = static_cast<double>(watch.elapsed()) / 1e6;
        });
        watch.restart();
        files.copy(files.there(), {"files"});
    });
    while (time == 0)
        sleep_ms(1);
    frontend.on_ui([&] { here = there = transfers = nullptr; });
    frontend.end(session);
    return time;
}

double copy_by_session(bool is_large, uint32_t delay_ms) {
    pair_t pair(files_allowed);
    const test_machine_t &viewer = pair.viewer.machine, &host = pair.host.machine;
    make_files(viewer, host, is_large);
    const way_there_t there(viewer, delay_ms);
    viewer
        .run([&] {
            write_file("/tmp/time", std::to_string(copy_in_session(there.address + ":" + there.port)));
        })
        .wait();
    return has_all(viewer, host) ? std::atof(read_file(viewer.file("/tmp/time")).c_str()) : 0;
}

void copy(benchmark::State& state, way_t way) {
    const bool is_large = state.range(0) != 0;
    const auto delay_ms = static_cast<uint32_t>(state.range(1));
    if (way == way_t::scp && !is_large && delay_ms > 0)
        return state.SkipWithError("it waits for several answers a file: that takes an hour");
    for (auto _ : state) {
        const double time =
            way == way_t::ours ? copy_by_session(is_large, delay_ms) : copy_by_ssh(way, is_large, delay_ms);
        if (time <= 0)
            return state.SkipWithError("not all has come");
        state.SetIterationTime(time);
    }
}

// While files go both ways over 2 Mbit/s, which fills it: how long the host takes to answer a key, and to
// list a folder.
std::string answer_times(bool has_files) {
    become(anna, "anna", display);
    test_frontend_t frontend;
    test_view_t view;
    auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
    if (!view.has_heard("state 4"))
        return "";
    std::atomic<int> opened = 0, listed = 0;
    file_call_t here, there, list;
    frontend.on_ui([&] {
        const auto open = [&](io_result_t result, const string_t&) { opened += result == io_ok; };
        here = session->find<files_t>()->here().open("/tmp/from", open);
        there = session->find<files_t>()->there().open("/tmp/from", open);
    });
    eventually([&] { return opened == 2; });
    frontend.on_ui([&] {
        files_t& files = *session->find<files_t>();
        if (!has_files)
            return;
        files.copy(files.here(), {"up"});
        files.copy(files.there(), {"files"});
    });
    sleep_ms(3000);
    std::string times;
    for (int i = 0; i < 40; ++i) {
        const stopwatch_t watch;
        frontend.on_ui([&] { session->request_permission(permission_id_t::privacy_feature, true); });
        if (!view.has_heard("notice kl.dlg.privacy_failed.title", 10000))
            return "";
        times += std::to_string(watch.elapsed()) + " ";
        sleep_ms(100);
    }
    const stopwatch_t watch;
    frontend.on_ui([&] {
        list = session->find<files_t>()->there().list(
            "", [&](const folder_news_t& news) { listed += news.result == io_ok; });
    });
    eventually([&] { return listed > 0; });
    times += std::to_string(watch.elapsed());
    frontend.on_ui([&] { here = there = list = nullptr; });
    frontend.end(session);
    return times;
}

void keys(benchmark::State& state, bool has_files) {
    for (auto _ : state) {
        pair_t pair(files_allowed);
        for (const computer_t* const computer : {&pair.viewer, &pair.host}) {
            computer->machine.output(
                "mkdir -p /tmp/from && cd /tmp/from && head -c 20000000 /dev/urandom | tee up >files", anna);
            computer->machine.output(
                "tc qdisc add dev $(ip -br link | grep -o '^cable[0-9]*') root tbf rate 2mbit "
                "burst 8k latency 50ms");
        }
        pair.host.machine.output("rm /tmp/from/up");
        pair.viewer.machine.output("rm /tmp/from/files");
        pair.viewer.machine.run([&] { write_file("/tmp/times", answer_times(has_files)); }).wait();
        std::istringstream numbers(read_file(pair.viewer.machine.file("/tmp/times")));
        std::vector<double> times;
        for (double time = 0; numbers >> time;)
            times.push_back(time / 1e6);
        if (times.size() < 2)
            return state.SkipWithError("no answers");
        state.counters["list_ms"] = times.back() * 1000;
        times.pop_back();
        std::ranges::sort(times);
        state.counters["worst_ms"] = times.back() * 1000;
        state.SetIterationTime(times[times.size() / 2]);
    }
}
// Over 2 Mbit/s, somebody types into a program on the other computer, while 10 MB of text that he has copied
// are on their way.
void type(benchmark::State& state, bool has_text) {
    setenv("LC_ALL", "C.UTF-8", 1);
    log_set_file_path("/dev/null");
    person_t viewer, host;
    const thin_road_t road(viewer.machine, host.machine);
    viewer.open_window();
    host.open_window();
    host.own_address();
    viewer.call(thin_road_t::host_address);
    host.desktop.click("Accept");
    viewer.wait_until_in();
    const child_process_t paper =
        host.start({"xterm", "-T", "paper", "-e", "stty raw -echo; exec cat >/tmp/text"});
    host.desktop.wait_for_window("paper");
    const auto sent = [&] {
        return std::stoll(viewer.machine.output("awk '/cable/ {print $10}' /proc/net/dev"));
    };
    const long long before = sent();
    if (has_text)
        viewer.desktop.run({"sh",
                            "-c",
                            "head -c 7500000 /dev/urandom | base64 -w 0 | "
                            "xclip -selection clipboard >/dev/null 2>&1"});
    if (has_text && !eventually([&] { return sent() > before + 500'000; }))
        return state.SkipWithError("the text doesn't leave");

    Display* const screen = XOpenDisplay(viewer.desktop.display().c_str());
    const unsigned key = XKeysymToKeycode(screen, 'a');
    const std::string text = host.machine.file("/tmp/text");
    std::vector<double> times;
    for (size_t count = 1; count <= 60; ++count, sleep_ms(100)) {
        const stopwatch_t watch;
        XTestFakeKeyEvent(screen, key, True, 0);
        XTestFakeKeyEvent(screen, key, False, 0);
        XFlush(screen);
        while (std::filesystem::file_size(text) < count && watch.elapsed() < 10'000'000)
            sleep_ms(1);
        times.push_back(static_cast<double>(watch.elapsed()) / 1e6);
    }
    XCloseDisplay(screen);
    if (has_text && sent() > before + 7'000'000)
        return state.SkipWithError("the text has come too soon");
    std::ranges::sort(times);
    state.counters["worst_ms"] = times.back() * 1000;
    for (auto _ : state)
        state.SetIterationTime(times[times.size() / 2]);
}

const auto configure_keys = [](benchmark::internal::Benchmark* one) {
    one->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(keys, ours, true)->Name("keys_beside_files/ours")->Apply(configure_keys);
BENCHMARK_CAPTURE(keys, plain, false)
    ->Name("keys_beside_files/plain")
    ->Apply(configure_keys); // without files
BENCHMARK_CAPTURE(type, ours, true)->Name("keys_beside_text/ours")->Apply(configure_keys);
BENCHMARK_CAPTURE(type, plain, false)->Name("keys_beside_text/plain")->Apply(configure_keys);

const auto configure = [](benchmark::internal::Benchmark* one) {
    one->ArgsProduct({{1, 0}, {0, 50}})
        ->ArgNames({"large", "delay_ms"})
        ->Iterations(1)
        ->Repetitions(1)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(copy, ours, way_t::ours)->Name("copy/ours")->Apply(configure);
BENCHMARK_CAPTURE(copy, rsync, way_t::rsync)->Name("copy/plain")->Apply(configure);
BENCHMARK_CAPTURE(copy, scp, way_t::scp)->Name("copy/scp")->Apply(configure);

} // namespace
} // namespace app
