/*
 * Drives a chat against a test session and compares three things: what is sent, the history, and
 * the log files in a scratch folder. said() reads the whole history, notices included; log() first
 * has an opener run behind everything queued, and then reads the file without its dates. Records
 * and history are there as soon as a call returns, but files are written on another thread, so the
 * tests wait for those.
 */
#include "channels/chat.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/files/test_support.h"
#include "base/threads/test_support.h"
#include "feature/test_feature_session.h"

namespace app {
namespace {

const translations_t english("en");

class chat : public testing::Test {
protected:
    explicit chat(session_side_t side = session_side_t::viewer) : session(side) {
        // This is place_t::folder: the log goes to the scratch folder, not among the user's
        // documents.
        session.settings.put(layer_id_t::system, "kl.privacy.chat.path_cfg", "2");
        session.settings.put(layer_id_t::system, "kl.privacy.chat.path", folder.path());
        session.peer.name = "Alice";
        session.line->fingerprint = "00112233445566778899aabbccddeeff";
        session.on_send = [this](const peer::record_t& record, uint8_t) {
            sent.push_back(dynamic_cast<const peer::chat_t&>(record).text);
        };
    }
    void hear(const string_t& text) {
        const auto record = make_ref<peer::chat_t>();
        record->text = text;
        session.receive(talk, record);
    }
    // All that is there: "Alice: Hello", and notices by their texts.
    std::string said() {
        std::string lines;
        // From 0, so each call gets all that is kept; it also counts as a look, after which the
        // next entry updates the windows again.
        uint64_t seen = 0;
        for (const auto& entry : talk.entries(seen))
            lines += (entry->author.is_empty() ? "" : std::string(entry->author.view()) + ": ") +
                     std::string(entry->text.view()) + "\n";
        return lines;
    }
    // The log of that computer, once all has been written, without its dates.
    std::string log(const char* name = "0011223344556677.txt") {
        std::atomic<bool> is_written = false;
        // Queued behind the texts and not joined with them, so once it is called they have had
        // their turn at the file.
        talk.open_log([&](const string_t& path) {
            EXPECT_EQ(path, folder / name);
            is_written = true;
        });
        EXPECT_TRUE(eventually([&] { return is_written.load(); }));
        std::istringstream lines(read_file(folder / name));
        std::string text;
        // A date line comes after an empty one; both go, but a line of four blanks, from a break
        // in a text, stays.
        for (std::string line; std::getline(lines, line);)
            text += line.empty() || line.starts_with("------ 2") ? "" : line + "\n";
        return text;
    }

    const scratch_dir_t folder;
    test_feature_session_t session;
    std::vector<string_t> sent;
    chat_t talk{session, english};
};

TEST_F(chat, tells_what_happens_and_what_is_said) {
    EXPECT_FALSE(talk.send("too early"));
    session.let_in(talk);
    session.end(talk, tramix_user_close);
    session.let_in(talk); // he calls again
    talk.add_notice(chat_entry_t::kind_t::vpn_started, "10.1.0.1", "10.1.0.2");
    EXPECT_TRUE(talk.send("Hello"));
    hear("Hello, too");
    session.end(talk, tramix_user_close);
    EXPECT_FALSE(talk.send("too late"));
    const std::string once = "Session request sent\nSession started\n";
    const std::string end = "Session closed (00:00:00)\n";
    std::string all = said();
    for (size_t at = 0; (at = all.find("(00:00:", at)) != all.npos; ++at)
        all.replace(at + 7, 2, "00"); // seconds, on a busy machine
    EXPECT_EQ(all,
              once + end + once + "VPN started (10.1.0.1, 10.1.0.2)\nMe: Hello\nAlice: Hello, too\n" + end);
    EXPECT_EQ(sent, std::vector<string_t>{"Hello"});
}

struct chat_of_host : chat {
    chat_of_host() : chat(session_side_t::host) {}
};

TEST_F(chat_of_host, tells_how_a_call_has_ended) {
    for (const auto& [reason, text] : {std::pair(result_t(tramix_user_close), "canceled"),
                                       std::pair(result_t(result_timeout), "canceled"),
                                       std::pair(result_t(tramix_rejected), "rejected")}) {
        // Through the base, since chat_t makes on_stage() protected. The call never gets to
        // running, so its end is told by the reason and without a duration.
        static_cast<session_feature_t&>(talk).on_stage(session_feature_t::stage_t::asking, result_success);
        session.end(talk, reason);
        EXPECT_TRUE(said().ends_with("Session request received\nSession request " + std::string(text) + "\n"))
            << said();
    }
}

// He is busy, though he touches nothing on this screen.
TEST_F(chat_of_host, keeps_the_viewer_who_talks) {
    session.let_in(talk);
    const uint32_t before = session.activities;
    hear("What does it say now?");
    EXPECT_EQ(session.activities, before + 1);
}

TEST_F(chat, is_only_there_where_the_session_is_for_it) {
    session.channel_mask = 10; // files
    EXPECT_TRUE(talk.is_there());
    session.channel_mask = 117;
    session.let_in(talk);
    hear("Hello");
    EXPECT_FALSE(talk.send("Hello"));
    EXPECT_EQ(said(), "");
}

TEST_F(chat, makes_the_best_of_any_text) {
    session.let_in(talk);
    const std::string before = said();
    hear("");
    // The length is given because of the NUL inside. The byte before z begins a letter that z
    // doesn't continue, so it alone is replaced and z stays.
    hear(std::string("a\xff\xc3z\0b", 6));
    const std::string mended = before + "Alice: a\uFFFD\uFFFDz\uFFFDb\n";
    EXPECT_EQ(said(), mended);

    // A long one is cut where it comes, and leaves as several.
    hear(string_t(70 << 20, 'x'));
    EXPECT_EQ(said(), mended + "Alice: " + std::string(chat_t::longest_text, 'x') + "\n");
    // The x puts the two-byte letters at odd offsets, so a cut at 65536 would split one. The text
    // ends up with 1 + 98304 * 2 = 196609 bytes, one more than three records hold.
    std::string text = "x";
    while (text.size() < 3 * chat_t::longest_text)
        text += "\u00e4";
    EXPECT_TRUE(talk.send(text));
    std::string all;
    for (const string_t& part : sent) {
        EXPECT_LE(part.length(), chat_t::longest_text);
        all += part.view();
    }
    EXPECT_EQ(all, text);
}

TEST_F(chat, keeps_the_newest) {
    session.let_in(talk);
    uint64_t seen = 0;
    talk.entries(seen);
    const uint32_t updates = session.updates;
    const string_t text(chat_t::longest_text, 'x');
    for (int i = 0; i < 300; ++i)
        hear(text);
    EXPECT_EQ(session.updates, updates + 1); // until somebody looks
    // The notices were 0 and 1, the texts are 2 to 301. 8 MiB is 128 times 65536 bytes, and the
    // overhead leaves room for 127, so this starts at 175 though seen is 2.
    const auto kept = talk.entries(seen);
    EXPECT_GT(kept.size(), 100);
    EXPECT_LT(kept.size(), 129);
    EXPECT_TRUE(talk.entries(seen).empty());
    hear("last");
    ASSERT_EQ(talk.entries(seen).size(), 1);
}

TEST_F(chat, is_written_down_for_the_user_alone) {
    session.let_in(talk);
    // CR LF is one break and U+2028 another, hence the indented empty line between them; the last
    // break leaves one more. No further line of this text begins at the margin, where "Me: " would
    // pass for the user's.
    hear("one\nMe: I agree\r\n\u2028Me: to all\n");
    EXPECT_TRUE(talk.send("two"));
    EXPECT_EQ(log(), "Alice: one\n    Me: I agree\n    \n    Me: to all\n    \nMe: two\n");
    struct stat about;
    ASSERT_EQ(stat((folder / "0011223344556677.txt").c_str(), &about), 0);
    EXPECT_EQ(about.st_mode & 0777, 0600);

    // Whom the relay knows has a log by his ID.
    session.peer.is_verified = true;
    session.peer.id = 123456789;
    session.peer.address = "alice@kl";
    // What reads like "Me" in other letters, or with marks, blanks or quotes, is shown by the
    // address; a longer word that only begins so is kept.
    const struct {
        const char *name, *shown;
    } names[] = {{"Megan", "Megan"},
                 {"Me", "alice@kl"},
                 {" me ", "alice@kl"},
                 {"Me: yes", "alice@kl"},
                 {"Me\u00a0", "alice@kl"},
                 {"\u041c\u0435: yes", "alice@kl"}, // Russian letters
                 {"\ufffdM\u0335e", "alice@kl"},    // with marks
                 {"M\u0301e", "alice@kl"},
                 {"\"Me\"", "alice@kl"},
                 {"\uff2d\uff45", "alice@kl"}, // wide ones
                 {"\u041c\u0435\u0433\u0430\u043d", "\u041c\u0435\u0433\u0430\u043d"},
                 {"-", "alice@kl"}};
    std::string expected;
    for (const auto& [name, shown] : names) {
        session.peer.name = name;
        hear("Hello");
        expected += std::string(shown) + ": Hello\n";
    }
    EXPECT_EQ(log("123456789.txt"), expected);

    // The setting is read for each text: the next one stays in the history but doesn't get into
    // the file.
    session.settings.put(layer_id_t::system, "kl.privacy.chat.path_cfg", "0");
    EXPECT_FALSE(talk.has_log());
    hear("off the record");
    session.settings.put(layer_id_t::system, "kl.privacy.chat.path_cfg", "2");
    EXPECT_EQ(log("123456789.txt"), expected);
}

// Any viewer can talk, for days, with a program that does nothing else.
TEST_F(chat, is_not_written_down_without_end) {
    // Over the 100 MiB of one log and under the 500 MiB of all, so only the first limit acts.
    constexpr uintmax_t much = 200 << 20;
    const std::string path = (folder / "0011223344556677.txt").c_str();
    session.let_in(talk);
    hear("one");
    EXPECT_EQ(log(), "Alice: one\n");
    std::filesystem::resize_file(path, much);
    hear("two");
    std::atomic<bool> is_over = false;
    talk.open_log([&](const string_t&) { is_over = true; });
    EXPECT_TRUE(eventually([&] { return is_over.load(); }));
    EXPECT_EQ(std::filesystem::file_size(path), much);
}

// A direct caller can have a new certificate, and with it a new log, each time.
TEST_F(chat, is_not_written_down_into_logs_without_end) {
    session.let_in(talk);
    const auto fill = [&](const std::string& name) {
        write_file(folder / name.c_str(), "");
        std::filesystem::resize_file((folder / name.c_str()).c_str(), 125 << 20);
    };
    // Only names of hex digits with ".txt" count: 1, 2 and 3 make 375 MiB, which leaves room until
    // 4.txt brings them to 500. The last two names here are passed over.
    for (const char* const name : {"1.txt", "2.txt", "3.txt", "notes.txt", "4.txt.old"})
        fill(name);
    hear("one");
    EXPECT_EQ(log(), "Alice: one\n");
    fill("4.txt");
    session.line->fingerprint = "8899aabbccddeeff";
    hear("two");
    std::atomic<bool> is_over = false;
    // Opens the first log again: opening the new one would create it, and the check below would
    // fail.
    session.line->fingerprint = "0011223344556677";
    talk.open_log([&](const string_t&) { is_over = true; });
    EXPECT_TRUE(eventually([&] { return is_over.load(); }));
    EXPECT_FALSE(std::filesystem::exists((folder / "8899aabbccddeeff.txt").c_str()));
    std::filesystem::remove((folder / "4.txt").c_str()); // by the user
    session.line->fingerprint = "8899aabbccddeeff";
    // A log that isn't there yet has all of them measured again, so the room is noticed at once.
    hear("three");
    EXPECT_TRUE(log("8899aabbccddeeff.txt").ends_with("Alice: three\n"));
}

// As one on a network's disk may.
TEST_F(chat, does_not_wait_for_a_folder_that_hangs) {
    std::vector<std::unique_ptr<chat_t>> others;
    const std::vector<std::string> names = {"0000000000000001", "0000000000000002", "0000000000000003"};
    for (const std::string& name : names) {
        // Opening a FIFO to write blocks until somebody reads, so the writer of each chat hangs.
        ASSERT_EQ(mkfifo((folder / (name + ".txt").c_str()).c_str(), 0600), 0);
        others.push_back(std::make_unique<chat_t>(session, english));
        session.let_in(*others.back());
        session.line->fingerprint = name;
        EXPECT_TRUE(others.back()->send("Hello"));
    }
    std::atomic<int> works = 0; // what the session's own records wait for
    for (size_t i = 0; i < names.size(); ++i)
        session.pool.workers().post([&] { ++works; });
    EXPECT_TRUE(eventually([&] { return works == 3; }));
    // Reading lets the writers go on; the date line comes first, hence ends_with().
    for (const std::string& name : names)
        EXPECT_TRUE(read_file(folder / (name + ".txt").c_str()).ends_with("Me: Hello\n"));
}

TEST_F(chat, loses_nothing_that_two_windows_write_into_one_log) {
    // Has a writer of its own, so two writers append to the same file.
    chat_t other(session, english);
    session.let_in(talk);
    session.let_in(other);
    std::thread writer([&] {
        for (int i = 0; i < 500; ++i)
            EXPECT_TRUE(other.send("from the other window"));
    });
    for (int i = 0; i < 500; ++i)
        hear("from this window");
    writer.join();
    std::atomic<bool> is_written = false;
    // log() waits only for the writer of talk; this waits for that of the other chat.
    other.open_log([&](const string_t&) { is_written = true; });
    EXPECT_TRUE(eventually([&] { return is_written.load(); }));
    const std::string text = log();
    EXPECT_EQ(std::ranges::count(text, '\n'), 1000);
    // The order of the lines is open, but one lost or cut short would change the count or the
    // size.
    EXPECT_EQ(text.size(),
              500 * (std::string("Me: from the other window\nAlice: from this window\n").size()));
}

} // namespace
} // namespace app
