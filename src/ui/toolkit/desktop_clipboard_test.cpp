/*
 * Tests the clipboard between several computers, each played by a desktop of its own on which
 * xclip copies and pastes. Helper processes hold the sessions, and processes_t is the network
 * between them: a reader thread for each process takes its frames, looks up the other end of the
 * line and queues them, and one writer thread delivers them when they are due. The tests copy at
 * one end, wait until the other end pastes the same, and count the frames passed to see that
 * nothing goes back and forth. Lines have to be connected before a session sends, and processes
 * have to end before the desktop they use.
 */
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <sys/socket.h>

#include <atomic>
#include <chrono>
#include <deque>
#include <list>
#include <random>
#include <thread>

#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "ui/toolkit/test_clipboards.h"

namespace app {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// xclip may return before the clipboard is its own.
constexpr char copy_script[] = R"sh(
    for text; do
        printf %s "$text" | xclip -selection clipboard >/dev/null 2>&1
        for try in 1 2 3 4 5 6 7 8 9; do
            [ "$(timeout 1 xclip -selection clipboard -o 2>/dev/null)" = "$text" ] && break
        done
    done)sh";

// A computer with a desktop of its own, on which real programs copy and paste.
struct computer_t {
    test_desktop_t desktop;
    // Members are set up in the order of their declaration, so this reads DISPLAY when the desktop
    // above has been constructed. It keeps the value, since another computer may be constructed
    // later; start() and the helpers get it from here.
    const std::string display = std::getenv("DISPLAY");
    std::list<child_process_t> programs;

    // One after the other, as quickly as that goes.
    void copy(const std::vector<std::string>& texts) {
        // The last "sh" becomes $0 of the script, so that its loop over the arguments begins with
        // the first text. For each text the script pastes up to nine times until it gets the same
        // back, and only then copies the next.
        std::vector<std::string> command = {"sh", "-c", copy_script, "sh"};
        command.insert(command.end(), texts.begin(), texts.end());
        desktop.run(command);
    }
    std::string paste(const std::string& form = "UTF8_STRING", const char* seconds = "1") const {
        // A paste that fails or takes too long gives an empty or partial text instead of an error,
        // so callers can simply compare and try again. The time limit matters where the owner of
        // the clipboard hangs.
        return desktop.run({"sh",
                            "-c",
                            std::string("timeout ") + seconds + " xclip -selection clipboard -o -t " + form +
                                " 2>/dev/null || true"});
    }
    void copy_file(const std::string& file, const std::string& form) {
        // xclip stays in the background to serve what it has copied. With its output sent
        // elsewhere it doesn't hold open a pipe that somebody reads to the end.
        desktop.run({"sh", "-c", "xclip -selection clipboard -t " + form + " " + file + " >/dev/null 2>&1"});
    }
    void start(std::vector<std::string> arguments) {
        programs.push_back(start_program({.arguments = std::move(arguments),
                                          .environment = {"DISPLAY=" + display, "HOME=" + desktop.path("")},
                                          .output = desktop.path("programs.log")}));
    }
};

// The processes of sessions, and the lines between them.
class processes_t {
public:
    using place_t = std::pair<size_t, uint8_t>; // the process, and which of its sessions

    explicit processes_t(milliseconds delay = {}) : delay_(delay) {}
    ~processes_t() {
        for (size_t i = 0; i < processes_.size(); ++i)
            end(i);
        // The order counts: the helpers end while the writer still runs, then the writer stops,
        // and only then are the sockets closed, as it may write to them until it is joined.
        is_ending_ = true;
        writer_.join();
        for (auto& process : processes_)
            close(process.socket);
    }

    size_t start(computer_t& computer, const std::vector<std::pair<const char*, const char*>>& sessions) {
        int ends[2];
        // Close-on-exec keeps these ends out of programs started later. One that inherited an end
        // would hold the connection open, and the other side would never see it close.
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
            throw std::runtime_error("no socket");
        std::vector<std::string> arguments = {HELPERS "/clipboard_helper"};
        for (const auto& [side, fingerprint] : sessions)
            arguments.insert(arguments.end(), {side, fingerprint});
        const size_t number = processes_.size();
        process_t& process = processes_.emplace_back();
        process.socket = ends[0];
        process.program.emplace(start_program(
            {.arguments = arguments,
             .environment = {"DISPLAY=" + computer.display,
                             "HOME=" + computer.desktop.path(""),
                             "CLIPBOARD_LOG=" +
                                 computer.desktop.path(("log" + std::to_string(number)).c_str())},
             .output = computer.desktop.path("helper.log"),
             .descriptor = ends[1]}));
        // From now on the helper alone holds this end, so the reader below comes to the end of the
        // stream when the helper exits.
        close(ends[1]);
        process.reader = std::thread([this, number, socket = ends[0]] {
            while (const auto frame = read_frame(socket))
                pass(number, *frame);
        });
        return number;
    }
    void end(size_t number) {
        process_t& process = processes_[number];
        // A test may end a process itself, and the destructor ends all of them; a joined reader
        // shows that it has happened already.
        if (!process.reader.joinable())
            return;
        // Only our direction is shut: the helper sees the end of its input, while what it still
        // sends can be read. The socket itself stays open until the destructor, so its number
        // can't be given to another one while the writer may use it.
        shutdown(process.socket, SHUT_WR);
        EXPECT_EQ(process.program->wait(), 0);
        process.reader.join();
    }
    void connect(place_t a, place_t b) {
        {
            // Both directions are entered before either side gets the right to share, since pass()
            // looks up the line of each frame and throws where there is none.
            const std::lock_guard guard(mutex_);
            lines_[a] = b;
            lines_[b] = a;
        }
        allow(a, true);
        allow(b, true);
    }
    void allow(place_t place, bool on) {
        const uint8_t value = on;
        // The frame's content is a single byte, 1 for the right and 0 for its loss. Like the other
        // orders of a test it is queued without delay, and isn't counted in passed_.
        queue(place, {place.second, test_frame_t::right, blob_t({&value, 1})}, {});
    }
    void copy(size_t process, const char* text) {
        queue({process, 0}, {0, test_frame_t::copy, blob_t(bytes_of(text))}, {});
    }
    uint32_t passed() const { // all that has, once it is quiet
        // Quiet means that the count stays the same for a whole second, so each call takes at
        // least that long. After 100 restless seconds the test fails, and the 0 is no count.
        for (int tries = 0; tries < 100; ++tries) {
            const uint32_t before = passed_;
            std::this_thread::sleep_for(milliseconds(1000));
            if (passed_ == before)
                return before;
        }
        ADD_FAILURE() << "it never ends";
        return 0;
    }

    void take_files(place_t place) { queue(place, {place.second, test_frame_t::take, {}}, {}); }
    void end_session(place_t place) { queue(place, {place.second, test_frame_t::end, {}}, {}); }
    std::string wake_ups(size_t number) const { // how often each of its threads has waited for something
        std::string counts;
        const auto tasks = "/proc/" + std::to_string(processes_[number].program->pid()) + "/task";
        for (const auto& task : std::filesystem::directory_iterator(tasks)) {
            const std::string status = read_file((task.path() / "status").c_str());
            // The line's end in the pattern keeps it from matching inside
            // "nonvoluntary_ctxt_switches". Where the line is missing, find() gives npos, and the
            // smaller size makes an empty text of it instead of an exception.
            counts += status.substr(std::min(status.find("\nvoluntary_ctxt_switches"), status.size()));
        }
        return counts;
    }

private:
    struct process_t {
        int socket;
        std::optional<child_process_t> program;
        std::thread reader;
    };
    struct queued_t {
        steady_clock::time_point due;
        place_t to;
        test_frame_t frame;
    };

    void pass(size_t from, const test_frame_t& frame) {
        // Counts only what one session sends to another. A copy that is answered therefore adds
        // two: the copy, and the answer on its way back.
        ++passed_;
        place_t to;
        {
            // The block ends the lock before queue(), which takes the same mutex; a std::mutex
            // can't be locked twice by one thread.
            const std::lock_guard guard(mutex_);
            to = lines_.at({from, frame.session});
        }
        queue(to, frame, delay_);
    }
    void queue(place_t to, const test_frame_t& frame, milliseconds delay) {
        const std::lock_guard guard(mutex_);
        queue_.push_back({steady_clock::now() + delay, to, frame});
    }
    void write() {
        while (!is_ending_) {
            std::this_thread::sleep_for(milliseconds(1));
            for (;;) {
                std::unique_lock lock(mutex_);
                // Takes the first frame that is due, not the first in the queue. Frames between
                // sessions have the same delay and keep their order, while an order of the test,
                // with no delay, may overtake them.
                const auto next = std::ranges::find_if(
                    queue_, [](const queued_t& queued) { return queued.due <= steady_clock::now(); });
                if (next == queue_.end())
                    break;
                const queued_t queued = *next;
                queue_.erase(next);
                // Writing may block while a helper doesn't read. With the lock held, the readers
                // couldn't queue anything meanwhile, and helpers that wait for each other would
                // stand still.
                lock.unlock();
                write_frame(processes_[queued.to.first].socket,
                            queued.to.second,
                            queued.frame.kind,
                            queued.frame.bytes);
            }
        }
    }

    const milliseconds delay_;
    // A deque, because start() may add a process while other threads use earlier ones: adding at
    // the end leaves references to its elements valid, which a vector wouldn't.
    std::deque<process_t> processes_;
    std::mutex mutex_; // guards the next two
    std::map<place_t, place_t> lines_;
    std::deque<queued_t> queue_;
    std::atomic<uint32_t> passed_ = 0;
    std::atomic<bool> is_ending_ = false;
    // Declared last, so that the thread starts when all the members it uses have been set up.
    std::thread writer_{[this] { write(); }};
};

// A program that takes the clipboard, and then hangs.
class slow_owner_t {
public:
    // The window is never shown; a selection just needs one as its owner. XSync returns when the
    // server has dealt with the request, so the clipboard is taken when the constructor ends.
    // Nothing reads the events after that, until answer() is called.
    explicit slow_owner_t(const std::string& display) : display_(XOpenDisplay(display.c_str())) {
        const Window window = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 1, 1, 0, 0, 0);
        XSetSelectionOwner(display_, atom("CLIPBOARD"), window, CurrentTime);
        XSync(display_, False);
    }
    ~slow_owner_t() { XCloseDisplay(display_); }

    bool is_asked() const { return XPending(display_) > 0; }
    void answer(const std::string& text) { // all that it has been asked meanwhile
        int answers = 0;
        // Whoever has asked may have closed its window by now. Xlib's usual handler would end the
        // whole test at such an error, so it is replaced until all answers are out.
        const XErrorHandler usual = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; }); // he is gone
        while (XPending(display_) > 0) {
            XEvent event;
            XNextEvent(display_, &event);
            if (event.type != SelectionRequest)
                continue;
            const XSelectionRequestEvent& asked = event.xselectionrequest;
            // Asked for its forms, it names just one, UTF8_STRING, as a 32-bit item that Xlib
            // takes as a long. Any other question gets the text, in 8-bit items.
            const bool asks_for_forms = asked.target == atom("TARGETS");
            const Atom form = atom("UTF8_STRING");
            XChangeProperty(display_,
                            asked.requestor,
                            asked.property,
                            asks_for_forms ? XA_ATOM : form,
                            asks_for_forms ? 32 : 8,
                            PropModeReplace,
                            asks_for_forms ? reinterpret_cast<const unsigned char*>(&form)
                                           : reinterpret_cast<const unsigned char*>(text.data()),
                            asks_for_forms ? 1 : static_cast<int>(text.size()));
            // The asker waits for this event and learns from it which property holds the answer,
            // so the property has to be written first.
            XEvent told = {};
            told.xselection = {.type = SelectionNotify,
                               .serial = 0,
                               .send_event = True,
                               .display = display_,
                               .requestor = asked.requestor,
                               .selection = asked.selection,
                               .target = asked.target,
                               .property = asked.property,
                               .time = asked.time};
            XSendEvent(display_, asked.requestor, False, 0, &told);
            XSync(display_, False);
            ++answers;
        }
        XSetErrorHandler(usual);
        EXPECT_GT(answers, 0);
    }

private:
    Atom atom(const char* name) const { return XInternAtom(display_, name, False); }

    Display* const display_;
};

// Anna sees Bert's computer.
struct clipboards : testing::Test {
    void connect() {
        viewer = {processes.start(anna, {{"viewer", "bert"}}), 0};
        host = {processes.start(bert, {{"host", "anna"}}), 0};
        processes.connect(viewer, host);
        expect_at(bert, anna, "hello"); // they listen now
    }
    static void expect_at(computer_t& there, computer_t& here, const std::string& text) {
        // Copies again and again, since a helper that doesn't listen yet misses a copy. The paste
        // comes first, so nothing more is copied once the text has arrived.
        EXPECT_TRUE(eventually([&] {
            if (there.paste() == text)
                return true;
            here.copy({"once more"}); // what has gone already isn't sent again
            std::this_thread::sleep_for(milliseconds(100));
            here.copy({text});
            std::this_thread::sleep_for(milliseconds(300));
            return false;
        }));
    }
    static void expect(const computer_t& computer, const std::string& text) {
        EXPECT_TRUE(eventually([&] { return computer.paste() == text; })) << text;
    }

    computer_t anna, bert;
    // Declared after the computers and so destroyed before them: the helpers end while their
    // desktops still run. A computer that a test makes for itself goes earlier than this, and its
    // helpers have to be ended by hand.
    processes_t processes{milliseconds(10)};
    processes_t::place_t viewer, host;
};

TEST_F(clipboards, are_the_same_at_both_ends) {
    connect();
    const uint32_t before = processes.passed();
    anna.copy({"Grüße 😀"});
    expect(bert, "Grüße 😀");
    processes.copy(host.first, "from a window of our own");
    expect(anna, "from a window of our own");
    EXPECT_TRUE(eventually([&] { return processes.passed() - before == 4u; })); // each, and the answer to it

    // Files are offered; their names aren't sent as a text.
    anna.desktop.run({"sh", "-c", "echo file:///etc/hostname >" + anna.desktop.path("uris")});
    anna.copy_file(anna.desktop.path("uris"), "text/uri-list");
    EXPECT_TRUE(eventually([&] { return processes.passed() - before == 6u; })); // and what he holds now
    expect(bert, "from a window of our own");
    processes.take_files(host);
    EXPECT_TRUE(eventually([&] { // each file manager knows one of these
        return bert.paste("text/uri-list").ends_with("/hostname\r\n") &&
               bert.paste("x-special/gnome-copied-files").starts_with("copy\nfile://");
    }));
    // Five more than before the files were taken. If Bert's side offered them back to Anna, the
    // count would go beyond 11 and never equal it once quiet.
    EXPECT_TRUE(eventually([&] { return processes.passed() - before == 11u; })); // nobody offers them to her

    // All three are copied in quick succession. Some may be skipped on the way, but the last has
    // to arrive.
    bert.copy({"one", "two", "three"});
    expect(anna, "three");
}

TEST_F(clipboards, know_files_by_the_form_of_file_managers) {
    connect();
    const uint32_t before = processes.passed();
    const std::string copied = anna.desktop.path("copied");
    anna.desktop.run({"sh", "-c", "printf 'copy\\nfile:///etc/hostname' >" + copied});
    anna.copy_file(copied, "x-special/gnome-copied-files");
    EXPECT_TRUE(eventually([&] { return processes.passed() - before == 2u; })); // an offer, and what is held
    processes.take_files(host);
    EXPECT_TRUE(eventually([&] { return bert.paste("text/uri-list").ends_with("/hostname\r\n"); }));
}

TEST_F(clipboards, take_large_texts_and_pictures) {
    connect();
    const std::string text = anna.desktop.path("text"), picture = anna.desktop.path("picture");
    // The numbers up to 1000000, each with a line's end, make about 6.9 million bytes; those up to
    // 9000000 below make about 71 million.
    bert.desktop.run(
        {"sh", "-c", "seq 1000000 > " + text + "; LC_ALL=C convert -size 700x700 plasma: png:" + picture});
    for (const auto& [file, form] : {std::pair(text, "UTF8_STRING"), {picture, "image/png"}}) {
        anna.copy_file(file, form);
        const std::string content = read_file(file);
        EXPECT_TRUE(eventually([&, form = form] { return bert.paste(form, "10") == content; })) << form;
    }
    // One that is too large stays here, and what is copied next doesn't wait for it.
    bert.desktop.run({"sh", "-c", "seq 9000000 > " + text});
    anna.copy_file(text, "UTF8_STRING");
    // Longer than the 25 ms of quiet, so that the large text can already be on its way when the
    // next copy comes and has to displace it.
    std::this_thread::sleep_for(milliseconds(100));
    anna.copy({"small"});
    expect(bert, "small");
}

TEST_F(clipboards, do_not_wait_for_programs_that_hang) {
    connect();
    // With -quiet xclip stays in the foreground, so the process started here is the owner of the
    // clipboard itself, and the signal below stops the right one.
    anna.start({"xclip", "-quiet", "-selection", "clipboard", "/etc/hostname"});
    expect(bert, read_file("/etc/hostname"));
    kill(anna.programs.back().pid(), SIGSTOP);
    bert.copy({"from Bert"});
    expect(anna, "from Bert");
    kill(anna.programs.back().pid(), SIGCONT);

    // One that hangs from the beginning: its answer comes when something else has been copied.
    slow_owner_t owner(anna.display);
    EXPECT_TRUE(eventually([&] { return owner.is_asked(); }));
    bert.copy({"newer"});
    expect(anna, "newer");
    owner.answer("late");
    // Waits before looking: "newer" is there already, so the check would succeed at once, before
    // the late answer could do any harm.
    std::this_thread::sleep_for(milliseconds(300));
    expect(anna, "newer");
    expect(bert, "newer");
}

TEST_F(clipboards, sleep_while_nobody_copies) {
    connect();
    for (const auto& [process, session] : {viewer, host})
        EXPECT_TRUE(eventually([&, number = process] {
            // Two readings 1.5 seconds apart have to be the same for every thread of the helper. A
            // timer that runs on, or a loop that polls, would change them; work left over from
            // connecting may, too, hence the repetition.
            const std::string before = processes.wake_ups(number);
            std::this_thread::sleep_for(milliseconds(1500));
            return processes.wake_ups(number) == before;
        })) << processes.wake_ups(process);
}

TEST_F(clipboards, are_shared_only_with_the_right_to_it) {
    connect();
    processes.allow(host, false); // and the viewer doesn't care
    std::this_thread::sleep_for(milliseconds(100));
    const uint32_t before = processes.passed();
    bert.copy({"secret"});
    anna.copy({"unwanted"});
    // Waits for the first frame, because passed() alone could find a quiet second before it has
    // been sent. Then passed() waits again, so that a second frame would be noticed.
    EXPECT_TRUE(eventually([&] { return processes.passed() > before; }));
    EXPECT_EQ(processes.passed(), before + 1); // hers, without an answer
    expect(bert, "secret");
    expect(anna, "unwanted");
    processes.allow(viewer, false); // now it has heard of it
    processes.allow(viewer, true);
    processes.allow(host, true);
    expect_at(anna, bert, "shared again");
}

TEST_F(clipboards, of_two_viewers_meet_at_the_host_only) {
    computer_t carl;
    const size_t annas_view = processes.start(anna, {{"viewer", "bert"}});
    const size_t carls_view = processes.start(carl, {{"viewer", "bert"}});
    // One process at Bert's serves both viewers, as sessions 0 and 1, so they share one clipboard
    // object.
    const size_t backend = processes.start(bert, {{"host", "anna"}, {"host", "carl"}});
    processes.connect({annas_view, 0}, {backend, 0});
    processes.connect({carls_view, 0}, {backend, 1});
    expect_at(anna, bert, "hello");
    expect(carl, "hello");
    const stopwatch_t time;
    anna.copy({"Anna's"});
    expect(bert, "Anna's");
    if (time.elapsed() < 500'000) // later, it would be his own copy
        bert.copy({"Anna's"});    // as a clipboard manager does
    // Called for the wait alone: when nothing moves any more, Carl still has to hold the old text.
    // What one viewer brings isn't passed on to the other.
    processes.passed();
    expect(carl, "hello");
    carl.copy({"Carl's"});
    expect(bert, "Carl's");
    EXPECT_TRUE(eventually([&] { // once more, when she has heard that hers was replaced
        anna.copy({"Anna's"});
        std::this_thread::sleep_for(milliseconds(300));
        return bert.paste() == "Anna's";
    }));
    bert.copy({"for all"});
    expect(anna, "for all");
    expect(carl, "for all");
    processes.end(carls_view); // before its desktop
}

TEST_F(clipboards, lose_at_the_host_what_the_viewer_has_brought) {
    connect();
    anna.copy({"Anna's"});
    expect(bert, "Anna's");
    processes.end(host.first);
    // One paste is enough here, as end() returns only when the process has exited, and its offer
    // has gone with it.
    EXPECT_EQ(bert.paste(), "");
    expect(anna, "Anna's");
}

TEST_F(clipboards, keep_at_the_host_what_the_viewers_other_window_has_brought_too) {
    const size_t one = processes.start(anna, {{"viewer", "bert"}});
    const size_t other = processes.start(anna, {{"viewer", "bert"}});
    const size_t backend = processes.start(bert, {{"host", "anna"}, {"host", "anna"}});
    processes.connect({one, 0}, {backend, 0});
    processes.connect({other, 0}, {backend, 1});
    expect_at(bert, anna, "hello");
    std::string text = "Anna's";
    EXPECT_TRUE(eventually([&] { // once both windows listen: each sends it, and has an answer
        const uint32_t before = processes.passed();
        // The text grows with each try, "Anna's!", then "Anna's!!", since the same text wouldn't
        // be sent again.
        anna.copy({text += "!"});
        return processes.passed() - before >= 4u;
    }));
    // After the first session has ended, the second round still expects the text, because the
    // other session has brought it as well. When that one ends too, nobody is left who has, and
    // the clipboard is emptied.
    for (uint8_t session = 0; session < 2; ++session) {
        expect(bert, text);
        processes.end_session({backend, session});
        std::this_thread::sleep_for(milliseconds(500));
    }
    expect(bert, "");
}

TEST_F(clipboards, keep_at_the_host_what_is_his) {
    connect();
    anna.copy({"Anna's"});
    expect(bert, "Anna's");
    bert.copy({"Bert's"});
    expect(anna, "Bert's");
    // The session ends, but what the clipboard holds now was copied at Bert's and not brought by
    // Anna, so it has to stay.
    processes.end(host.first);
    expect(bert, "Bert's");
}

int seed() {
    const char* const chosen = std::getenv("SEED");
    return chosen ? std::atoi(chosen) : 1;
}
int rounds() {
    // Without SEED two rounds of seed 1 run, which keeps the usual test short; a chosen seed gets
    // 40.
    return std::getenv("SEED") ? 40 : 2;
}

// Whoever copies, and however quickly, in the end all have the last one, and then it is quiet. Where two copy
// at the same moment, it is that of one of them.
void live(int seed, const std::vector<computer_t*>& computers, processes_t& processes) {
    // The same seed gives the same choices of pauses, computers and numbers of copies, so a failed
    // life can be tried again, though its timing may differ.
    std::mt19937 random(static_cast<uint32_t>(seed));
    const auto number = [&](size_t count) { return static_cast<size_t>(random() % count); };
    int copies = 0;
    for (int round = 0; round < rounds() && !testing::Test::HasFailure(); ++round) {
        std::string last, story;
        size_t who = 0;
        bool is_clear = true;
        const auto is_same = [&] {
            // If the last copies may have crossed, nobody can say which one wins. Then it is
            // enough that all agree with the first computer.
            const std::string wanted = is_clear ? last : computers[0]->paste();
            return std::ranges::all_of(computers, [&](const auto* each) { return each->paste() == wanted; });
        };
        for (size_t count = 1 + number(4); count > 0; --count) {
            const size_t pause = number(3) * 100;
            std::this_thread::sleep_for(milliseconds(pause));
            // A turn is calm if it begins 200 ms after the one before and all have the last text
            // by then. Without that, a copy by another computer may cross the earlier one: 0
            // copies, 1 copies 100 ms later, and is_clear is false. The last turn decides.
            const bool is_calm = pause == 200 && (last.empty() || eventually(is_same));
            const size_t before = std::exchange(who, number(computers.size()));
            is_clear = who == before || is_calm; // else they may cross
            std::vector<std::string> texts;
            // One to three texts in a row, of which only the last is expected. The running number
            // makes each text a new one, so an old copy can't pass for it.
            for (size_t quick = 1 + number(3); quick > 0; --quick)
                texts.push_back(last = "copy " + std::to_string(++copies));
            computers[who]->copy(texts);
            story += " +" + std::to_string(pause) + " " + std::to_string(who) + ":" + last;
        }
        std::this_thread::sleep_for(milliseconds(500));
        EXPECT_TRUE(eventually(is_same))
            << "seed " << seed << ", round " << round << story << ", now " << computers.front()->paste()
            << " and " << computers.back()->paste();
        // Once quiet, all are compared again, since a copy that was still on its way might have
        // replaced the right one after the first look.
        processes.passed(); // it doesn't go on for ever
        EXPECT_TRUE(eventually(is_same));
    }
}

void start_managers(const std::vector<computer_t*>& computers) {
    const char* const managers = std::getenv("MANAGERS");
    std::istringstream names(managers ? managers : "");
    size_t i = 0;
    // The names go to the computers in order, and "none" leaves one without. With "parcellite none
    // copyq" and two computers, the first gets parcellite and the third name isn't read.
    for (std::string name; i < computers.size() && names >> name; ++i) {
        if (name != "none")
            computers.at(i)->start({name});
    }
    if (i)
        sleep(2);
}

// SEED=7 MANAGERS="parcellite none copyq" in the environment begins another life, with clipboard managers.
TEST_F(clipboards, live_with_a_session) {
    start_managers({&anna, &bert});
    connect();
    live(seed(), {&anna, &bert}, processes);
}

TEST_F(clipboards, live_with_two_computers_that_see_each_other) {
    start_managers({&anna, &bert});
    // Here a copy could go round in a circle: from Anna's viewer to Bert's backend, into his
    // clipboard, and from there by his own viewer back to Anna. The origin that is offered with
    // the copy lets his viewer see where it came from.
    const size_t annas_view = processes.start(anna, {{"viewer", "bert"}});
    const size_t annas_backend = processes.start(anna, {{"host", "bert"}});
    const size_t berts_view = processes.start(bert, {{"viewer", "anna"}});
    const size_t berts_backend = processes.start(bert, {{"host", "anna"}});
    processes.connect({annas_view, 0}, {berts_backend, 0});
    processes.connect({berts_view, 0}, {annas_backend, 0});
    expect_at(bert, anna, "hello");
    live(seed(), {&anna, &bert}, processes);
}

TEST_F(clipboards, live_with_a_session_in_a_session) {
    computer_t carl;
    start_managers({&anna, &bert, &carl});
    const size_t annas_view = processes.start(anna, {{"viewer", "bert"}});
    // Bert's two processes have no line between them. What goes from Anna to Carl has to pass
    // through Bert's clipboard, put there by one and read by the other.
    const size_t berts_backend = processes.start(bert, {{"host", "anna"}});
    const size_t berts_view = processes.start(bert, {{"viewer", "carl"}});
    const size_t carls_backend = processes.start(carl, {{"host", "bert"}});
    processes.connect({annas_view, 0}, {berts_backend, 0});
    processes.connect({berts_view, 0}, {carls_backend, 0});
    expect_at(carl, anna, "hello");
    live(seed(), {&anna, &bert, &carl}, processes);
    processes.end(carls_backend); // before its desktop
}

} // namespace
} // namespace app
