/* How late a message of the chat arrives from a computer whose screen never rests, and which gives a large
file and has 10 MB of text in its clipboard, over a line of 2 Mbit/s whose answers take 100 ms. The plain one
has the line to itself. It needs root. */

#include <benchmark/benchmark.h>

#include "../../tests/test_pair.h"
#include "../../tests/test_people.h"
#include "channels/chat.h"
#include "channels/files/files.h"

namespace app {
namespace {

constexpr int messages = 20;

// The viewer writes down when each message has come.
void read_messages(bool has_others) {
    become(anna, "anna", display);
    test_frontend_t frontend;
    test_view_t view;
    auto session = frontend.call(view, {.address = "127.0.0.1:7071", .password = {}});
    if (!view.has_heard("state 4"))
        return;
    std::atomic<int> opened = 0;
    file_call_t here, there;
    frontend.on_ui([&] {
        files_t& files = *session->find<files_t>();
        const auto count = [&](io_result_t result, const string_t&) { opened += result == io_ok; };
        here = files.here().open("/tmp", count);
        there = files.there().open("/tmp/from", count);
    });
    eventually([&] { return opened == 2; });
    if (has_others)
        frontend.on_ui([&] { session->find<files_t>()->copy(session->find<files_t>()->there(), {"file"}); });
    write_file("/tmp/is_in", "yes");
    std::string times;
    uint64_t seen = 0;
    for (int count = 0; count < messages && !pair_t::is_done(); sleep_ms(1)) {
        std::vector<chat_history_t::entry_t> entries;
        frontend.on_ui([&] { entries = session->find<chat_t>()->entries(seen); });
        for (const auto& entry : entries) {
            if (entry->kind != chat_entry_t::kind_t::theirs)
                continue;
            times += std::to_string(monotonic_ms()) + " ";
            ++count;
            write_file("/tmp/times", times);
        }
    }
    frontend.on_ui([&] { here = there = nullptr; });
    frontend.end(session);
}

void talk(benchmark::State& state, bool has_others) {
    setenv("LC_ALL", "C.UTF-8", 1);
    log_set_file_path("/dev/null");
    computer_t viewer("");
    person_t host;
    host.machine.output("mkdir -p ~/.kelvane /tmp/from; printf '" +
                            std::string("kl.security.permission_profiles._default.permissions.") +
                            "file_manager=1\\n' >~/.kelvane/system.conf; "
                            "head -c 50000000 /dev/urandom >/tmp/from/file",
                        anna);
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.start_service();
    host.open_window();
    host.own_address();
    const child_process_t line = viewer.machine.run([] {
        const slow_line_t slow(7071, "10.0.0.2", {.delay_ms = 50, .bytes_per_ms = 250});
        pause();
    });
    child_process_t reader = viewer.machine.run([&] { read_messages(has_others); });
    host.desktop.click("Accept");
    if (!eventually([&] { return read_file(viewer.machine.file("/tmp/is_in")) == "yes"; }))
        return state.SkipWithError("he isn't in");
    std::optional<child_process_t> moving;
    if (has_others) {
        moving.emplace(
            host.start({"xterm", "-geometry", "150x50+0+0", "-T", "text", "-e", "base64 /dev/urandom"}));
        host.desktop.wait_for_window("text");
        host.desktop.run({"sh",
                          "-c",
                          "head -c 7500000 /dev/urandom | base64 -w 0 | "
                          "xclip -selection clipboard >/dev/null 2>&1"});
    }
    host.turn_to_callers();
    host.desktop.click("Chat");
    sleep_ms(3000);
    std::vector<double> late;
    for (size_t count = 1; count <= messages; ++count) {
        host.desktop.type("Hello");
        sleep_ms(300);
        const uint64_t start = monotonic_ms();
        host.desktop.press("Return");
        std::vector<uint64_t> times;
        if (!eventually([&] {
                std::istringstream numbers(read_file(viewer.machine.file("/tmp/times")));
                times.clear();
                for (uint64_t time = 0; numbers >> time;)
                    times.push_back(time);
                return times.size() >= count;
            }))
            return state.SkipWithError("a message is lost");
        late.push_back(static_cast<double>(times[count - 1] - start));
    }
    reader.wait();
    std::ranges::sort(late);
    state.counters["worst_ms"] = late.back();
    for (auto _ : state)
        state.SetIterationTime(late[late.size() / 2] / 1000);
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    one->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(talk, ours, true)->Name("message_beside_bulk/ours")->Apply(configure);
BENCHMARK_CAPTURE(talk, plain, false)->Name("message_beside_bulk/plain")->Apply(configure);

} // namespace
} // namespace app
