/*
 * Puts file_update under the conditions it is made for: rival processes, killed writers, editors
 * without the lock, a full disk, links and a file mounted by itself. Most tests hand it a callback
 * that changes the text, and then read the file back by its path. What could harm the test process
 * itself, such as a size limit or a mount, happens in a child, whose exit code brings the result
 * back.
 */
#include "base/files/file_update.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <filesystem>
#include <map>
#include <sstream>
#include <vector>

#include "base/files/file_system.h"
#include "base/files/test_support.h"

namespace base {
namespace {

// Reads pairs of a name and a number up to the first that doesn't fit. A name that comes twice
// keeps its last number.
std::map<std::string, int> parse(const std::string& text) {
    std::map<std::string, int> counts;
    std::istringstream lines(text);
    std::string name;
    for (int count; lines >> name >> count;)
        counts[name] = count;
    return counts;
}

// Adds one to a name's count in a single update, so a lost update shows later as a count that is
// too low.
fs_error_t count_up(const string_t& path, const std::string& name) {
    return file_update(path, 0600, [&](const string_t& text) {
        auto counts = parse(text.c_str());
        ++counts[name];
        std::ostringstream changed;
        for (const auto& [key, count] : counts)
            changed << key << ' ' << count << '\n';
        // The reader below takes a text without this ending for a cut one. parse reads it as a
        // name with count 0, so the second update of "one" writes "end 0", "one 2", "end 0", and
        // the text grows no further.
        changed << "end 0\n";
        return string_t(changed.str());
    });
}

TEST(file_update, writes_nothing_that_could_not_be_read_again) {
    const scratch_dir_t directory;
    const string_t path = directory / "settings";
    ASSERT_EQ(count_up(path, "one"), io_ok);
    // One byte above the limit. The old text must stay, so the next count makes 2.
    const auto grow = [](const string_t&) { return string_t(std::string((16 << 20) + 1, '1')); };
    EXPECT_NE(file_update(path, 0600, grow), io_ok);
    EXPECT_EQ(count_up(path, "one"), io_ok);
    string_t text;
    EXPECT_EQ(file_read_text(path, text), io_ok);
    EXPECT_EQ(parse(text.c_str())["one"], 2);
}

TEST(file_update, loses_no_change_of_any_process_while_others_are_killed) {
    constexpr int processes = 4, rounds = 60;
    const scratch_dir_t directory;
    const string_t path = directory / "settings";
    std::vector<child_process_t> all;
    for (int i = 0; i < processes; ++i) {
        // Each process has a name of its own and ends after 60 rounds, so its count must be
        // exactly 60, whatever the others did in between.
        all.emplace_back([&, i] {
            for (int round = 0; round < rounds; ++round) {
                if (count_up(path, "process" + std::to_string(i)) != io_ok)
                    return 1;
            }
            return 0;
        });
    }
    child_process_t reader([&] { // needs no lock to find the file whole
        for (bool is_saved = false;;) {
            const std::string text = read_file(path);
            // file_update creates the file empty before the first text takes its place. An empty
            // read is therefore right until a text has been seen, and wrong from then on.
            if (text.empty() ? is_saved : !text.ends_with("end 0\n"))
                return 1;
            is_saved = !text.empty();
        }
    });
    // The victims live from 0 to 99 * 50 = 4950 microseconds, so that death meets an update at
    // different steps. The system frees a dead process's lock, and the next update removes its
    // unfinished ".new" file.
    for (int i = 0; i < 100; ++i) {
        child_process_t victim([&] {
            while (count_up(path, "victim") == io_ok) {
            }
            return 1;
        });
        usleep(i * 50);
    }

    for (auto& process : all)
        EXPECT_EQ(process.wait(), 0);
    // The reader loops until it finds a broken text, which would give 1. Ended by the signal, it
    // has found none.
    EXPECT_EQ(kill(reader.pid(), SIGTERM), 0);
    EXPECT_EQ(reader.wait(), 128 + SIGTERM);
    // The last victim may have left a ".new" behind. This update clears it away before the check
    // below.
    EXPECT_EQ(count_up(path, "last"), io_ok);
    auto counts = parse(read_file(path));
    for (int i = 0; i < processes; ++i)
        EXPECT_EQ(counts["process" + std::to_string(i)], rounds) << i;
    EXPECT_FALSE(path_exists(path + ".new"));
}

// As "echo KEY=VALUE >>FILE" does.
TEST(file_update, keeps_what_others_write_meanwhile_without_the_lock) {
    const scratch_dir_t directory;
    const string_t path = directory / "settings";
    write_file(path, "old\n");
    int calls = 0;
    // The first call gets "old" and then lets the file grow from 4 to 11 bytes. The update
    // notices, drops that result and calls again with both lines.
    const auto change = [&](const string_t& text) {
        if (++calls == 1)
            write_file(path, read_file(path) + "theirs\n");
        return text + "ours\n";
    };
    EXPECT_EQ(file_update(path, 0600, change), io_ok);
    EXPECT_EQ(read_file(path), "old\ntheirs\nours\n");

    // The file changes during every call, so nine tries fail. The tenth replaces the file without
    // looking, and its text wins.
    const auto disturbed = [&](const string_t& text) { // all the time
        write_file(path, read_file(path) + "theirs\n");
        return text + "last\n";
    };
    EXPECT_EQ(file_update(path, 0600, disturbed), io_ok);
    EXPECT_TRUE(read_file(path).ends_with("last\n"));
}

TEST(file_update, keeps_the_old_text_when_the_new_one_finds_no_room) {
    const scratch_dir_t directory;
    const string_t path = directory / "settings";
    write_file(path, "old");
    child_process_t limited([&] {
        // By default this signal would kill the process at the limit. Ignored, it leaves the write
        // to fail after 1000 of the 5000 bytes.
        signal(SIGXFSZ, SIG_IGN);
        const rlimit room = {1000, 1000};
        setrlimit(RLIMIT_FSIZE, &room);
        return file_update(path, 0600, [](const string_t&) { return string_t(5000, 'x'); }) != io_ok;
    });
    EXPECT_EQ(limited.wait(), 1);
    EXPECT_EQ(read_file(path), "old");
    // ".", "..", the file and its lock: the unfinished ".new" is gone.
    EXPECT_EQ(dir_list(directory.path()).count(), 4u); // with the lock
}

TEST(file_update, sets_the_mode_and_keeps_links_and_owner) {
    const scratch_dir_t directory;
    write_file(directory / "settings", "old");
    std::filesystem::create_symlink("settings", (directory / "link").c_str());
    ASSERT_EQ(chmod((directory / "settings").c_str(), 0666), 0);
    // Root alone can give a file away, so another owner is put to the test only there.
    if (getuid() == 0) {
        ASSERT_EQ(chown((directory / "settings").c_str(), 65534, 65534), 0);
    }

    EXPECT_EQ(file_update(directory / "link", 0600, [](const string_t& text) { return text + " and new"; }),
              io_ok);
    EXPECT_EQ(read_file(directory / "settings"), "old and new");
    EXPECT_TRUE(std::filesystem::is_symlink((directory / "link").c_str()));
    struct stat changed;
    ASSERT_EQ(stat((directory / "settings").c_str(), &changed), 0);
    EXPECT_EQ(changed.st_mode & 07777, 0600u);
    EXPECT_EQ(changed.st_uid, getuid() == 0 ? 65534 : getuid());
}

// As by "docker run -v FILE:FILE".
TEST(file_update, changes_a_file_that_is_mounted_by_itself) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root";
    const scratch_dir_t directory;
    const string_t path = directory / "settings", outside = directory / "outside";
    write_file(path, "");
    // Longer than the new text on purpose: written over without being cut, it would read "new and
    // long".
    write_file(outside, "old and long");
    child_process_t container([&] {
        // The child gets mounts of its own and makes them private, or the bind mount would show
        // outside too. Over a mounted file rename fails with EBUSY, and the update writes into the
        // file instead. Exit code 1 means that the mounting failed, 2 the update.
        if (unshare(CLONE_NEWNS) != 0 || mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
            mount(outside.c_str(), path.c_str(), nullptr, MS_BIND, nullptr) != 0)
            return 1;
        return file_update(path, 0600, [](const string_t&) { return string_t("new"); }) == io_ok ? 0 : 2;
    });
    EXPECT_EQ(container.wait(), 0);
    EXPECT_EQ(read_file(outside), "new");
    EXPECT_FALSE(path_exists(path + ".new"));
}

TEST(file_update, refuses_what_is_no_file) {
    const scratch_dir_t directory;
    const auto change = [](const string_t&) { return string_t("text"); };
    EXPECT_EQ(file_update("/dev/null", 0600, change), io_access_denied);
    // Root could rename a file over the device, so it must still be one.
    EXPECT_TRUE(std::filesystem::is_character_file("/dev/null"));
    // The file would be created, but not the directory it lies in.
    EXPECT_EQ(file_update(directory / "missing/file", 0600, change), io_file_not_found);
}

} // namespace
} // namespace base
