/*
 * Copies folders between two test machines through the whole program and compares both ends
 * afterwards, also when processes die, the line is lost, numbers are used again, the disk is full
 * or rights are lacking. The viewer's part runs in a child process on his machine, where
 * copying_session_t makes its calls on the windows' thread and notes the latest news of each
 * transfer; its waiting methods look at these notes from the test's thread. Meanwhile the test
 * outside changes line rates and kills processes, and the two sides wait for each other by means
 * of files. The traffic counters show whether something was sent twice.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "channels/files/files.h"
#include "desktop/test_bus.h"
#include "test_pair.h"

// Files go from one computer to the other, through all the processes between them.
namespace app {
namespace {

using copying = machines_test_t;
using state_t = peer::transfer_t::state_t;
namespace fs = std::filesystem;

// The backslash and the n stay two characters here; the shell's printf that writes the settings
// makes a line end of them.
constexpr char files_allowed[] = "kl.security.permission_profiles._default.permissions.file_manager=1\\n";

// After the name of the device come eight numbers about what was received, bytes first, then the
// bytes sent. Seven are skipped between the two.
uint64_t traffic() { // of the calling computer
    std::ifstream devices("/proc/net/dev");
    uint64_t received = 0, sent = 0, skipped = 0;
    for (std::string word; devices >> word;) {
        if (!word.starts_with("cable"))
            continue;
        devices >> received;
        for (int i = 0; i < 7; ++i)
            devices >> skipped;
        devices >> sent;
    }
    return received + sent;
}

// A session whose viewer has his folder /tmp/here open, and the host's /tmp/there.
class copying_session_t {
public:
    copying_session_t(test_frontend_t& frontend, const std::string& address)
        : frontend_(frontend), session_(frontend.call(view_, {.address = address, .password = password})) {
        EXPECT_TRUE(view_.has_heard("state 4")) << view_.heard();
        // Subscribed before the first copy, so that known_ has the news of a transfer from its
        // start.
        frontend_.on_ui([&] { heard_ = files().transfers({this, &copying_session_t::on_transfer}); });
        open();
    }
    // The handles are let go on the thread that got them, and before the session whose files they
    // belong to.
    ~copying_session_t() {
        frontend_.on_ui([&] { heard_ = here_ = there_ = list_ = nullptr; });
        frontend_.end(session_);
    }

    files_t& files() { return *session_->find<files_t>(); }
    void open() { // anew, where the host's process is a new one
        std::atomic<int> opened = 0;
        frontend_.on_ui([&] {
            // Only successes count, so a folder that can't be opened lets the wait run out and the
            // test fail.
            const auto count = [&](io_result_t result, const string_t&) { opened += result == io_ok; };
            here_ = files().here().open("/tmp/here", count);
            there_ = files().there().open("/tmp/there", count);
        });
        EXPECT_TRUE(eventually([&] { return opened == 2; }));
    }
    // The new handle replaces that of the folder opened before, so the test has to open /tmp/there
    // again before it copies.
    io_result_t open_there(const char* folder) {
        return answer_to([&](const auto& then) {
            there_ =
                files().there().open(folder, [then](io_result_t result, const string_t&) { then(result); });
        });
    }
    io_result_t list_there() {
        return answer_to([&](const auto& then) {
            list_ = files().there().list("", [then](const folder_news_t& news) { then(news.result); });
        });
    }
    void copy_both(const std::string& name) {
        frontend_.on_ui([&] {
            // Forgotten in the same turn as the copies begin, so that have() doesn't count the
            // transfers of an earlier attempt.
            known_.clear();
            files().copy(files().here(), {("up-" + name).c_str()});
            files().copy(files().there(), {("down-" + name).c_str()});
        });
    }
    // True once exactly this many transfers fulfil the condition; more of them won't do. The map
    // is read on the windows' thread, since on_transfer changes it there.
    bool have(int64_t count, const std::function<bool(const peer::transfer_t&)>& come_so_far) {
        return eventually([&] {
            int64_t found = 0;
            frontend_.on_ui([&] {
                found = std::ranges::count_if(known_,
                                              [&](const auto& known) { return come_so_far(known.second); });
            });
            return found == count;
        });
    }
    bool can_measure_there(const char* name, int times, uint64_t bytes) {
        std::atomic<int> measured = 0;
        std::vector<file_call_t> calls;
        frontend_.on_ui([&] {
            for (int i = 0; i < times; ++i)
                calls.push_back(files().there().measure({name}, [&](const files_sum_t& sum) {
                    // A wrong sum isn't counted, so it ends in false just as a missing answer
                    // does.
                    measured += sum.result == io_ok && sum.bytes == bytes;
                }));
        });
        const bool is_done = eventually([&] { return measured == times; });
        // Let go on the windows' thread, while the counter that the callbacks write to still
        // exists.
        frontend_.on_ui([&] { calls.clear(); });
        return is_done;
    }
    void copy(bool is_upload) {
        // Reset before the copy is asked for. Otherwise wait_for_end could find the transfer
        // before this one, which has ended already, and return its state.
        newest_ = UINT32_MAX;
        frontend_.on_ui([&] {
            if (is_upload)
                files().copy(files().here(), {"up"});
            else
                files().copy(files().there(), {"down"});
        });
    }
    state_t wait_for_end() {
        state_t state{};
        EXPECT_TRUE(eventually([&] {
            frontend_.on_ui([&] { state = known_[newest_].state; });
            // Relies on the order of state_t: done and what comes after it are ends. If the time
            // runs out, the state seen last is returned.
            return state >= state_t::done;
        }));
        return state;
    }
    uint32_t error() { // for which the newest has ended
        uint32_t error = io_ok;
        frontend_.on_ui([&] { error = known_[newest_].error; });
        return error;
    }

private:
    template <class Ask>
    io_result_t answer_to(Ask ask) {
        // Shared with the callback, since an answer may come after the wait was given up.
        // io_async_operation means that there is none yet, so it can't be told from a real answer
        // of this value.
        const auto answer = std::make_shared<std::atomic<uint32_t>>(io_async_operation);
        frontend_.on_ui([&] { ask([answer](io_result_t result) { *answer = result; }); });
        EXPECT_TRUE(eventually([&] { return *answer != io_async_operation; }));
        return static_cast<io_result_t>(answer->load());
    }
    void on_transfer(const peer::transfer_t& transfer) {
        // News of one transfer comes many times under the same id; only the first makes it the
        // newest.
        if (!known_.contains(transfer.id))
            newest_ = transfer.id;
        known_[transfer.id] = transfer;
        // Nobody sits here to be asked, so every question gets the same answer at once.
        if (transfer.state == state_t::asking)
            files().answer(transfer.id, transfer.question->id, file_choice_t::go_on, true);
    }

    test_frontend_t& frontend_;
    test_view_t view_;
    std::unique_ptr<session_t> session_;
    file_call_t here_, there_, list_, heard_;
    std::map<uint32_t, peer::transfer_t> known_; // only for the windows' thread, as the next one
    std::atomic<uint32_t> newest_ = UINT32_MAX;
};

// Limits only what this machine sends, so a test that copies both ways has to set both machines.
// With replace, it works for the first rate as well as for later ones.
void set_rate(const test_machine_t& machine, const std::string& rate) {
    machine.output("tc qdisc replace dev $(ip -br link | grep -o '^cable[0-9]*') root tbf rate " + rate +
                   " burst 64k latency 50ms");
}

// One line for each file, with names relative to the folder and in a fixed order, so that the
// results of two machines can be compared as they are. A leftover partial file shows up as a line
// too.
std::string contents(const test_machine_t& machine, const std::string& folder) {
    return machine.output("cd " + folder + " && find . -type f | LC_ALL=C sort | xargs md5sum");
}

// They die while files go both ways. What has come isn't sent again.
TEST_F(copying, goes_on_after_the_death_of_each_process) {
    constexpr uint64_t size = 6'000'000, enough = 1'000'000;
    constexpr char slow[] = "4mbit"; // there are ten seconds to end a process before all has come
    pair_t pair(files_allowed);
    const auto set_rates = [&](const std::string& rate) {
        for (const test_machine_t* const machine : {&pair.viewer.machine, &pair.host.machine})
            set_rate(*machine, rate);
    };
    // The folders can't be written to by their owner. Their copies must take the file nonetheless,
    // also when a second attempt continues it.
    const auto make = [](const test_machine_t& machine, const std::string& names) {
        machine.output("for f in " + names + "; do mkdir -p $f; head -c " + std::to_string(size) +
                           " /dev/urandom >$f/large; chmod 500 $f; done",
                       anna);
    };
    make(pair.viewer.machine, "/tmp/here/up-1 /tmp/here/up-2");
    make(pair.host.machine, "/tmp/there/down-1 /tmp/there/down-2");
    set_rates(slow);

    // The viewer has something done by the test, and waits for it.
    const auto ask = [](const std::string& what) {
        // The test outside sees this file, does what it says and removes it; its absence is the
        // answer.
        write_file("/tmp/wish", what);
        EXPECT_TRUE(eventually([] { return !fs::exists("/tmp/wish"); }));
    };
    const auto copy_until_death = [&](copying_session_t& session, const std::string& number) {
        session.copy_both(number);
        // Both copies have to be past the first million bytes before the death, as complete()
        // counts on what they have by then.
        EXPECT_TRUE(session.have(2, [](const auto& copy) { return copy.done_bytes > enough; }));
        ask("death " + number);
        EXPECT_TRUE(session.have(2, [](const auto& copy) { return copy.state == state_t::failed; }));
        // A file that hasn't come completely must not have its final name.
        EXPECT_FALSE(fs::exists("/tmp/here/down-" + number + "/large"));
    };
    const auto complete = [](copying_session_t& session, const std::string& number) {
        const uint64_t before = traffic();
        session.copy_both(number);
        EXPECT_TRUE(session.have(2, [](const auto& copy) { return copy.state == state_t::done; }));
        // Two files make 12,000,000 bytes, and the limit is 11,000,000. Over 1,000,000 of each
        // came before the death, so less than 10,000,000 are left to send, with a million to spare
        // for everything else on the line. Sending even one file anew from its start would break
        // the limit.
        EXPECT_LT(traffic() - before, 2 * size - enough);
    };
    const auto view = [&](const std::function<void(copying_session_t&)>& test) {
        return pair.viewer.machine.run([&] {
            become(anna, "anna", display);
            test_frontend_t frontend;
            copying_session_t session(frontend, "10.0.0.2");
            test(session);
        });
    };
    child_process_t viewer = view([&](copying_session_t& session) {
        copy_until_death(session, "1");
        session.open(); // in the new backend
        complete(session, "1");
        // The line was made fast to complete the first pair. Left so, the second pair could be
        // over before the death.
        ask("slow line");
        // This never gets past its wish: the test kills this process before it removes the file.
        copy_until_death(session, "2");
    });
    const std::string wish = pair.viewer.machine.file("/tmp/wish");
    for (const std::string wanted : {"death 1", "slow line", "death 2"}) {
        ASSERT_TRUE(eventually([&] { return read_file(wish) == wanted; }))
            << wanted << "\n"
            << read_file(pair.viewer.machine.file("/tmp/anna.trace"));
        if (wanted == "death 1") {
            // Only the host's backend dies here. Its service and the viewer live on, so the same
            // session can open the folders again.
            pair.host.machine.output("pkill -9 -f -- --backend");
        } else if (wanted == "death 2") {
            // This time the host's service and the viewer's own process both die, so that a new
            // session has only what is on the disks to go on from.
            pair.host.service->service->kill();
            viewer.kill();
            pair.host.start_service();
        }
        // Set before the wish is removed, since the viewer goes on as soon as it is gone. After a
        // death the line is fast, so that the rest comes quickly.
        set_rates(wanted == "slow line" ? slow : "1gbit");
        fs::remove(wish);
    }
    EXPECT_EQ(view([&](copying_session_t& session) { complete(session, "2"); }).wait(), 0);

    const std::string all = contents(pair.viewer.machine, "/tmp/here");
    // Four files: two that went up and two that came down. The count also keeps two empty lists
    // from passing as equal.
    EXPECT_EQ(std::ranges::count(all, '\n'), 4) << all;
    EXPECT_EQ(contents(pair.host.machine, "/tmp/there"), all);
}

// A film and many photos. The viewer's computer dies, and calls again from another network before the host
// has noticed. The user has all replaced.
TEST_F(copying, sends_only_what_is_missing_after_the_line_was_lost) {
    constexpr uint64_t all = 15'000'000, of_the_session = 500'000; // with a picture of the screen
    pair_t pair(files_allowed);
    const test_machine_t &viewer = pair.viewer.machine, &host = pair.host.machine;
    // The photos are 300 files of 10,000 bytes. Those whose names end in a have another mode, and
    // all have an old date, so a copy with default modes or the present time would be noticed. The
    // folder loses its write permission last, when everything is in it.
    viewer.output("mkdir -p /tmp/here/up/photos && cd /tmp/here/up && head -c 12000000 /dev/urandom >film && "
                  "cd photos && head -c 3000000 /dev/urandom | split -b 10000 && chmod 640 *a && "
                  "touch -d '2020-02-02 02:02:02' *b . && chmod 500 .",
                  anna);
    host.output("mkdir /tmp/there", anna);
    // 2,500,000 bytes a second, thus six seconds for everything: time enough to break off after
    // half.
    set_rate(viewer, "20mbit");
    const auto view = [&](const std::function<void(copying_session_t&)>& test) {
        return viewer.run([&] {
            become(anna, "anna", display);
            test_frontend_t frontend;
            copying_session_t session(frontend, "10.0.0.2");
            session.copy(true);
            test(session);
        });
    };
    // Adds up the sizes of whatever files are there, incomplete ones too. With no files, awk
    // prints an empty line, and the leading zero makes a number of it.
    const auto come = [&] {
        return std::stoull("0" + host.output("find /tmp/there -type f -printf '%s\\n' | "
                                             "awk '{all += $1} END {print all}'"));
    };
    child_process_t first = view([](copying_session_t& session) { session.wait_for_end(); });
    ASSERT_TRUE(eventually([&] { return come() > all / 2; }));
    // The address goes before the processes are killed, so nothing about their end reaches the
    // host from it, and the old session is still there when the new one calls.
    viewer.output("cable=$(ip -br link | grep -o '^cable[0-9]*'); ip address del 10.0.0.1/24 dev $cable; "
                  "ip address add 10.0.0.3/24 dev $cable");
    first.kill();
    pair.viewer.service->service->kill();
    pair.viewer.start_service();

    // What is missing is measured before the second viewer starts. If 8,000,000 bytes have come,
    // 7,000,000 are missing, and the limit is 7,000,000 + 140,000 + 500,000 = 7,640,000, far below
    // the 15,000,000 of a whole new copy.
    child_process_t second = view([missing = all - come()](copying_session_t& session) {
        const uint64_t before = traffic();
        EXPECT_EQ(session.wait_for_end(), state_t::done);
        EXPECT_LT(traffic() - before, missing + missing / 50 + of_the_session);
    });
    EXPECT_EQ(second.wait(), 0);
    // find prints ten decimals of the seconds, and sed cuts off the last four. Folders are listed
    // as well, so their times and modes have to survive the files being written into them.
    const auto times_and_modes = [](const test_machine_t& machine, const std::string& folder) {
        return machine.output("cd " + folder +
                              " && find up -printf '%p %m %T@\\n' | "
                              "sed 's/....$//' | LC_ALL=C sort"); // in microseconds
    };
    EXPECT_EQ(times_and_modes(host, "/tmp/there"), times_and_modes(viewer, "/tmp/here"));
    EXPECT_EQ(contents(host, "/tmp/there"), contents(viewer, "/tmp/here"));
}

// Each file on its way has a number, and these begin anew after a thousand questions.
TEST_F(copying, confuses_no_files_however_many_come_beside_a_film) {
    // 120 rounds of 25 questions make 3,000, so the numbers begin anew more than once while the
    // film keeps its own.
    constexpr int rounds = 120, at_once = 25, fetched = 30;
    pair_t pair(files_allowed);
    pair.host.machine.output("mkdir -p /tmp/there/folder && cd /tmp/there && "
                             "head -c 40000000 /dev/urandom >film && "
                             "for i in $(seq 0 29); do head -c 20000 /dev/urandom >$i; done && "
                             "head -c 1000000 /dev/urandom | split -b 10000 - folder/",
                             anna);
    pair.viewer.machine.output("mkdir /tmp/here", anna);
    // A million bytes a second, so the film alone takes forty seconds and is on its way during all
    // the rounds.
    set_rate(pair.host.machine, "8mbit");
    child_process_t viewer = pair.viewer.machine.run([] {
        become(anna, "anna", display);
        test_frontend_t frontend;
        copying_session_t session(frontend, "10.0.0.2");
        const auto fetch = [&](const char* name) {
            frontend.on_ui([&] { session.files().copy(session.files().there(), {name}); });
        };
        const auto is_done = [](const auto& copy) { return copy.state == state_t::done; };
        fetch("film");
        // The film must have its number before the questions begin.
        EXPECT_TRUE(session.have(1, [](const auto& copy) { return copy.done_bytes > 0; }));
        for (int i = 0; i < rounds; ++i) {
            EXPECT_TRUE(session.can_measure_there("folder", at_once, 1'000'000));
            // Every fourth round fetches a small file: round 0 the file 0, round 4 the file 1, and
            // round 116 the file 29.
            if (i % (rounds / fetched) == 0)
                fetch(std::to_string(i / (rounds / fetched)).c_str());
        }
        fetch("folder");
        EXPECT_TRUE(session.have(fetched + 1, is_done));
        // The 30 small files and the folder are done, and the film still runs. Had it ended
        // earlier, the numbers wouldn't have been used again beside it.
        EXPECT_TRUE(session.have(1, [](const auto& copy) { return copy.state == state_t::running; }));
        // Tells the test outside to make the line fast, so that the film needn't take its full
        // time.
        write_file("/tmp/enough", "");
        EXPECT_TRUE(session.have(fetched + 2, is_done));
    });
    EXPECT_TRUE(eventually([&] { return fs::exists(pair.viewer.machine.file("/tmp/enough")); }));
    set_rate(pair.host.machine, "1gbit");
    EXPECT_EQ(viewer.wait(), 0);
    // Checksums would show a block that got into the wrong file, even where all sizes are right.
    EXPECT_EQ(contents(pair.viewer.machine, "/tmp/here"), contents(pair.host.machine, "/tmp/there"));
}

TEST_F(copying, leaves_nothing_on_a_full_disk) {
    pair_t pair(files_allowed);
    // Three files of 9,000,000 bytes for a disk of 20 MB: two fit, the third doesn't.
    pair.host.machine.output(
        "mkdir -p /tmp/there/down && cd /tmp/there/down && head -c 9000000 /dev/urandom | tee a b >c", anna);
    pair.viewer.machine.output(
        "mkdir /tmp/here && mount -t tmpfs -o size=20m none /tmp/here && chmod 777 /tmp/here");
    pair.view([](test_frontend_t& frontend) {
        copying_session_t session(frontend, "10.0.0.2");
        session.copy(false);
        EXPECT_EQ(session.wait_for_end(), state_t::failed);
        EXPECT_EQ(session.error(), io_disk_full);
        for (const auto& entry : fs::recursive_directory_iterator("/tmp/here")) {
            // What came completely may stay. A shorter file, under whatever name, would be a
            // leftover.
            EXPECT_TRUE(entry.is_directory() || entry.file_size() == 9'000'000) << entry.path();
            EXPECT_FALSE(entry.path().string().ends_with(".part"));
        }
    });
}

// Root's service lets a viewer in: he has the rights of whoever sits at the screen, and no others.
TEST_F(copying, has_the_rights_of_the_user_at_the_screen) {
    computer_t viewer(""), host("");
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.start_service();
    viewer.machine.output("mkdir -p /tmp/here/up && echo text >/tmp/here/up/file", anna);
    // The secret belongs to root, who alone can read it, while the other file is readable by all.
    // The open folder lets the user at the screen put files beside them.
    host.machine.output("mkdir -p /tmp/there/down /etc/kelvane; chmod 777 /tmp/there; "
                        "echo secret >/tmp/there/down/secret; echo known >/tmp/there/down/known; "
                        "chmod 600 /tmp/there/down/secret; printf '" +
                        std::string(files_allowed) + "' >/etc/kelvane/system.conf");
    const child_process_t login_manager = host.machine.run([] { run_login_manager(display, anna); });
    std::vector<std::string> environment = host.environment();
    environment.insert(environment.end(), {"XDG_SEAT=seat0", "XDG_SESSION_ID=1"});
    // A process of the user's with the environment of the session at the screen is all the desktop
    // there is.
    const child_process_t desktop =
        host.machine.start({.arguments = {"sleep", "1000"}, .environment = environment, .user_id = anna});
    std::string bus;
    // The service gets the address of the bus in its environment, so the bus has to be there
    // first.
    ASSERT_TRUE(eventually([&] { return !(bus = read_file(host.machine.file("/tmp/bus"))).empty(); }));
    const child_process_t service = host.machine.start(
        {.arguments = {PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus}});
    // The service has to answer before the password that the viewer calls with is set.
    ASSERT_TRUE(eventually([&] { return host.machine.output("kelvane --get-id") == "0"; }));
    EXPECT_EQ(host.machine.output("echo '" + std::string(password) + "' | kelvane --set-password"), "");

    child_process_t session = viewer.machine.run([] {
        become(anna, "anna", display);
        test_frontend_t frontend;
        copying_session_t copies(frontend, "10.0.0.2");
        EXPECT_EQ(copies.open_there("/home/ben"), io_ok); // it is there, but
        // Opening the folder succeeds even without the right to read it; the refusal comes with
        // the list.
        EXPECT_EQ(copies.list_there(), io_access_denied);
        EXPECT_EQ(copies.open_there("/tmp/there"), io_ok);
        copies.copy(true);
        EXPECT_EQ(copies.wait_for_end(), state_t::done);
        copies.copy(false);
        // The secret makes the whole transfer fail, though the file beside it still arrives, as
        // the last check shows.
        EXPECT_EQ(copies.wait_for_end(), state_t::failed);
    });
    EXPECT_EQ(session.wait(), 0);
    // Written by a process with root's rights, the file would belong to root.
    EXPECT_EQ(host.machine.output("stat -c %U /tmp/there/up/file"), "anna\n");
    EXPECT_EQ(viewer.machine.output("ls -A /tmp/here/down"), "known\n");
}

} // namespace
} // namespace app
