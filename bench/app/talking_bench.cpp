/* What the two people of a session say to each other. It needs root.

   message_beside_bulk   how late a message arrives from a computer whose screen never rests, and which gives
   a large file and has 10 MB of text in its clipboard, over a line of 2 Mbit/s whose answers take 100 ms; and
   beside each of the three alone. The plain one has the line to itself
   click_beside_flood    how long a click in the window of callers waits while 100,000 messages come, and one
   of 60 MB. The plain one has peace */

#include <benchmark/benchmark.h>

#include "../../tests/test_pair.h"
#include "../../tests/test_people.h"
#include "channels/chat.h"
#include "channels/files/files.h"

// Its macros have short names.
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>

namespace app {
namespace {

// Measures how a chat and its window hold out while much else arrives. Each benchmark runs the
// viewer as a process on one machine and works the host's window on the other by pointer and keys.
// The two sides agree through files on the viewer's machine: /tmp/is_in says that the session
// stands, /tmp/times lists when messages came, /tmp/go releases the flood and /tmp/done ends it.
// The host must accept the call before is_in can appear, so the viewer's process is started first.
constexpr int messages = 20;

// They are joined with |, so talk() takes them as an int: all three together are 7.
enum bulk_t : uint8_t { none = 0, text = 1, file = 2, clipboard = 4 }; // flags

// The viewer writes down when each message has come.
void read_messages(bool has_file) {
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
    // Both folders have to be open before the copy, which goes from the one there to the one here.
    eventually([&] { return opened == 2; });
    if (has_file)
        frontend.on_ui([&] { session->find<files_t>()->copy(session->find<files_t>()->there(), {"file"}); });
    // Written after the copy has been asked for, so talk() doesn't go on before that.
    write_file("/tmp/is_in", "yes");
    std::string times;
    uint64_t seen = 0;
    for (int count = 0; count < messages && !pair_t::is_done(); sleep_ms(1)) {
        std::vector<chat_history_t::entry_t> entries;
        frontend.on_ui([&] { entries = session->find<chat_t>()->entries(seen); });
        for (const auto& entry : entries) {
            // Only what the other person wrote counts, not other entries of the history.
            if (entry->kind != chat_entry_t::kind_t::theirs)
                continue;
            times += std::to_string(monotonic_ms()) + " ";
            ++count;
            // The whole list is written anew each time, so the n-th number in it belongs to the
            // n-th message.
            write_file("/tmp/times", times);
        }
    }
    frontend.on_ui([&] { here = there = nullptr; });
    frontend.end(session);
}

void talk(benchmark::State& state, int bulk) {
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
        // The viewer calls port 7071 of his own machine and reaches the host through this line.
        // 250 bytes a millisecond are 2 Mbit/s, and 50 ms each way make 100 ms for an answer.
        const slow_line_t slow(7071, "10.0.0.2", {.delay_ms = 50, .bytes_per_ms = 250});
        // The line lasts as long as this function does, so it must not return.
        pause();
    });
    child_process_t reader = viewer.machine.run([&] { read_messages(bulk & file); });
    host.desktop.click("Accept");
    if (!eventually([&] { return read_file(viewer.machine.file("/tmp/is_in")) == "yes"; }))
        return state.SkipWithError("he isn't in");
    // Declared out here so that the terminal keeps scrolling until talk() ends.
    std::optional<child_process_t> moving;
    if (bulk & text) {
        moving.emplace(
            host.start({"xterm", "-geometry", "150x50+0+0", "-T", "text", "-e", "base64 /dev/urandom"}));
        host.desktop.wait_for_window("text");
    }
    if (bulk & clipboard)
        host.desktop.run({"sh",
                          "-c",
                          "head -c 7500000 /dev/urandom | base64 -w 0 | "
                          "xclip -selection clipboard >/dev/null 2>&1"});
    host.turn_to_callers();
    host.desktop.click("Chat");
    // Gives the bulk time to fill the line before the first message.
    sleep_ms(3000);
    std::vector<double> late;
    for (size_t count = 1; count <= messages; ++count) {
        host.desktop.type("Hello");
        // The typing should be over before the clock starts, so that only the way from the key to
        // the viewer is measured.
        sleep_ms(300);
        const uint64_t start = monotonic_ms();
        host.desktop.press("Return");
        std::vector<uint64_t> times;
        if (!eventually([&] {
                std::istringstream numbers(read_file(viewer.machine.file("/tmp/times")));
                times.clear();
                for (uint64_t time = 0; numbers >> time;)
                    times.push_back(time);
                // Each message is waited for before the next is typed, so the number at count - 1
                // is the time of this one.
                return times.size() >= count;
            }))
            return state.SkipWithError("a message is lost");
        late.push_back(static_cast<double>(times[count - 1] - start));
    }
    // The reader ends by itself after the last message.
    reader.wait();
    std::ranges::sort(late);
    state.counters["worst_ms"] = late.back();
    for (auto _ : state)
        state.SetIterationTime(late[late.size() / 2] / 1000);
}

// A viewer who sends whatever he likes.
class talker_t final : public session_feature_t {
public:
    explicit talker_t(feature_session_t& session) : session_(session) {}
    // Sends the record directly through the session, with no chat window and no chat_t on this
    // side.
    void say(string_t text) {
        peer::chat_t record;
        record.text = std::move(text);
        session_.send(record);
    }

private:
    feature_session_t& session_;
};

void flood(bool has_flood) {
    become(anna, "anna", display);
    test_frontend_t frontend;
    test_view_t view;
    // The session gets this one feature in place of the usual list; everything else in its
    // surroundings is taken from the frontend.
    const feature_list_t features = {feature<talker_t>()};
    const session_t::surroundings_t usual = frontend.runner().surroundings();
    std::unique_ptr<session_t> session;
    // The session is made on the UI thread, where the other calls to sessions are made too.
    frontend.on_ui([&] {
        session = std::make_unique<session_t>(
            session_t::surroundings_t{
                usual.pool, usual.ui, usual.x11, usual.settings, features, usual.open_link, usual.owner},
            view,
            session_t::call_t{.address = "10.0.0.2", .password = {}});
    });
    if (!view.has_heard("state 4"))
        return;
    talker_t& talker = *session->find<talker_t>();
    write_file("/tmp/is_in", "yes");
    // Waits until click() has noted the host's memory, so that the flood isn't part of the value
    // before.
    eventually([] { return access("/tmp/go", F_OK) == 0; });
    if (has_flood) {
        for (int i = 0; i < 100'000; ++i)
            talker.say("Which of the two windows do you mean?");
        talker.say(std::string(60'000'000, 'w'));
    }
    // It has to be the last one: click() takes this text in the window as the sign that everything
    // before it has come.
    talker.say("That's all.");
    // The session stays open meanwhile, as click() still measures the memory after the flood.
    while (!pair_t::is_done())
        sleep_ms(50);
    frontend.end(session);
}

// Until the window shows anything of a click there.
double answer_ms(Display* screen, rect_t place) {
    const auto look = [&] {
        XImage* const image = XGetImage(screen,
                                        DefaultRootWindow(screen),
                                        place.left,
                                        place.top,
                                        static_cast<unsigned>(place.width()),
                                        static_cast<unsigned>(place.height()),
                                        AllPlanes,
                                        ZPixmap);
        // The pixels are copied because XDestroyImage() frees them.
        std::string pixels(image->data, static_cast<size_t>(image->bytes_per_line * image->height));
        XDestroyImage(image);
        return pixels;
    };
    // The pointer has to rest on the place already, as click() sees to. Otherwise a change of
    // looks beneath the pointer would pass for the answer.
    const std::string before = look();
    const stopwatch_t watch;
    XTestFakeButtonEvent(screen, 1, True, 0);
    XTestFakeButtonEvent(screen, 1, False, 0);
    // XGetImage() waits for its reply and thereby also sends off the button events that are still
    // queued. After 10 s it gives up, and the result is then about 10,000 ms.
    while (look() == before && watch.elapsed() < 10'000'000)
        sleep_ms(1);
    return static_cast<double>(watch.elapsed()) / 1000;
}

void click(benchmark::State& state, bool has_flood) {
    setenv("LC_ALL", "C.UTF-8", 1);
    log_set_file_path("/dev/null");
    computer_t viewer("");
    person_t host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.start_service();
    host.open_window();
    host.own_address();
    child_process_t talker = viewer.machine.run([&] { flood(has_flood); });
    host.desktop.click("Accept");
    if (!eventually([&] { return read_file(viewer.machine.file("/tmp/is_in")) == "yes"; }))
        return state.SkipWithError("he isn't in");
    host.turn_to_callers();
    host.desktop.click("Chat");
    const rect_t place = host.desktop.wait_for("Allow to take control").place;
    host.desktop.move(place.center());
    const auto memory_mb = [&] {
        return std::atof(host.machine
                             .output("grep -h VmRSS /proc/$(pgrep -f -- '[-]-backend' | head -1)/status | "
                                     "tr -dc 0-9")
                             .c_str()) /
               1000;
    };
    sleep_ms(1000);
    state.counters["before_MB"] = memory_mb();
    viewer.machine.output("touch /tmp/go");

    Display* const screen = XOpenDisplay(host.desktop.display().c_str());
    std::vector<double> times;
    const stopwatch_t watch;
    // It goes on until the last message is seen, and for at least 100 clicks, so that the one
    // without a flood has enough values too.
    for (bool is_over = false; !is_over || times.size() < 100; sleep_ms(50)) {
        if (watch.elapsed() > 60'000'000)
            return state.SkipWithError("not all has come");
        times.push_back(answer_ms(screen, place));
        // To read all that the window shows keeps it busy as well, so this is done after every
        // twentieth click only, and outside the measured time.
        if (times.size() % 20 == 0)
            is_over = std::ranges::any_of(host.desktop.shown(), [](const auto& shown) {
                return shown.text.ends_with("That's all.\n");
            });
    }
    XCloseDisplay(screen);
    state.counters["after_s"] = static_cast<double>(watch.elapsed()) / 1e6;
    // Lets the host settle before its memory is read again.
    sleep_ms(2000);
    state.counters["after_MB"] = memory_mb();
    viewer.machine.output("touch /tmp/done");
    talker.wait();
    std::ranges::sort(times);
    state.counters["worst_ms"] = times.back();
    for (auto _ : state)
        state.SetIterationTime(times[times.size() / 2] / 1000);
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    // One iteration is enough, because the clicks and messages are repeated within the function
    // and the loop at its end only reports their middle value.
    one->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(talk, ours, text | file | clipboard)->Name("message_beside_bulk/ours")->Apply(configure);
BENCHMARK_CAPTURE(talk, plain, none)->Name("message_beside_bulk/plain")->Apply(configure);
BENCHMARK_CAPTURE(talk, text, text)->Name("message_beside_text")->Apply(configure);
BENCHMARK_CAPTURE(talk, file, file)->Name("message_beside_file")->Apply(configure);
BENCHMARK_CAPTURE(talk, clipboard, clipboard)->Name("message_beside_clipboard")->Apply(configure);
BENCHMARK_CAPTURE(click, ours, true)->Name("click_beside_flood/ours")->Apply(configure);
BENCHMARK_CAPTURE(click, plain, false)->Name("click_beside_flood/plain")->Apply(configure);

} // namespace
} // namespace app
