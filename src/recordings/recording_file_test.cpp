#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/fs.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

#include "base/bytes/encodings.h"
#include "base/files/test_support.h"
#include "base/system/clocks.h"
#include "base/threads/test_support.h"
#include "recordings/recording_queue.h"
#include "recordings/recording_reader.h"

namespace {
std::atomic<bool> is_disk_busy = false;
std::atomic<int> syncs = 0;
std::atomic<int> sync_error = 0;
} // namespace

// In place of the C library's.
extern "C" int fdatasync(int file) {
    for (int i = 0; i < 500 && is_disk_busy; ++i)
        app::sleep_ms(10);
    ++syncs;
    if (sync_error) {
        errno = sync_error;
        return -1;
    }
    return static_cast<int>(syscall(SYS_fdatasync, file));
}

namespace app {
namespace {

constexpr uint32_t nobody = 65534;

std::vector<uint8_t> recorded(const recorded_t& head, size_t size) {
    std::vector<uint8_t> bytes(recorded_t::longest_written);
    bytes.resize(head.write(bytes.data()));
    bytes.resize(bytes.size() + size, 42);
    return bytes;
}

recording_header_t header() {
    recording_header_t header;
    header.remote_name = "éa";
    header.remote_id = 0x01020304;
    header.local_name = "b";
    header.local_id = 5;
    return header;
}

// What the reader finds: the times and sizes of all records.
std::string content(const string_t& path) {
    recording_reader_t reader;
    const result_t result = reader.open(path);
    if (!result.is_success())
        return std::string(result.to_string().view());
    std::string text = std::to_string(reader.header().duration_ms) + " ms:";
    while (const auto record = reader.next())
        text += " " + std::to_string(record->head.time_ms) + "/" + std::to_string(record->bytes.size());
    return text + (reader.is_damaged() ? " damaged" : "");
}

string_t only_file(const string_t& folder) {
    std::vector<string_t> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder.c_str()))
        files.emplace_back(entry.path().string());
    return files.size() == 1 ? files.front() : string_t();
}

class recordings : public testing::Test {
protected:
    static void SetUpTestSuite() {
        if (log_file_path().is_empty())
            log_set_file_path("/dev/null");
    }
    const scratch_dir_t folder;
};

// Players that are older, or others, know it so.
TEST_F(recordings, have_the_bytes_of_their_format) {
    const recorded_t head{.is_from_viewer = false, .time_ms = 70000, .size = 300};
    uint8_t bytes[recorded_t::longest_written];
    EXPECT_EQ(blob_to_hex(blob_t(std::span(bytes).first(head.write(bytes)))), "000600f0a204ac02");

    recording_writer_t writer;
    ASSERT_TRUE(writer.open(folder.path(), "a", header()));
    ASSERT_TRUE(writer.write(recorded({.is_from_viewer = true, .time_ms = 3, .size = 1}, 1)));
    const string_t path = folder / "a 0.kelvane";
    std::string text = read_file(path);
    constexpr char_view_t first = "6b656c76616e6500"
                                  "00000042" // the header's length
                                  "0001"
                                  "0000000000000000" // duration
                                  "0000000000000000" // bytes
                                  "00000000"         // records of the host
                                  "00000000"         // and of the viewer
                                  "00000000";        // digest
    constexpr char_view_t names = "00000003c3a96101020304"
                                  "000000016200000005";
    constexpr size_t start_time = 42, start_time_size = 8;
    const auto hex = [&](size_t from, size_t size) {
        return std::string(blob_to_hex(blob_t(bytes_of(char_view_t(text).substr(from, size)))).view());
    };
    EXPECT_EQ(hex(0, start_time), first);
    EXPECT_EQ(hex(start_time + start_time_size, 500),
              std::string(names) + "0000000000000000" // flags
                                   "00030103012a");

    writer.finish(recording_header_t::full_chroma);
    text = read_file(path);
    EXPECT_EQ(hex(12, 26),
              "0002"
              "0000000000000003"
              "0000000000000054"
              "00000000"
              "00000001");
    EXPECT_EQ(hex(70, 8), "0000000000000001");
    EXPECT_EQ(text.size(), 0x54u);
}

TEST_F(recordings, are_whole_after_a_crash) {
    recording_writer_t writer;
    ASSERT_TRUE(writer.open(folder.path(), "a", header()));
    ASSERT_TRUE(writer.write(recorded({.time_ms = 100, .size = 1000}, 1000)));
    ASSERT_TRUE(writer.write(recorded({.time_ms = 2500, .size = 300000}, 300000)));
    const string_t path = folder / "a 0.kelvane";
    EXPECT_EQ(content(path), "2500 ms: 100/1000 2500/300000");
    std::filesystem::resize_file(path.c_str(), std::filesystem::file_size(path.c_str()) - 1);
    EXPECT_EQ(content(path), "100 ms: 100/1000");
}

// As where a memory stick was too small: nobody shall wait for the rest before a still picture.
TEST_F(recordings, end_where_a_copy_was_cut_short) {
    recording_writer_t writer;
    ASSERT_TRUE(writer.open(folder.path(), "a", header()));
    ASSERT_TRUE(writer.write(recorded({.time_ms = 100, .size = 1000}, 1000)));
    ASSERT_TRUE(writer.write(recorded({.time_ms = 2500, .size = 300000}, 300000)));
    writer.finish();
    const string_t path = folder / "a 0.kelvane";
    EXPECT_EQ(content(path), "2500 ms: 100/1000 2500/300000");
    std::filesystem::resize_file(path.c_str(), 100000);
    EXPECT_EQ(content(path), "100 ms: 100/1000");
}

TEST_F(recordings, are_written_while_the_disk_is_busy) {
    is_disk_busy = true;
    const int before = syncs;
    recording_writer_t writer;
    ASSERT_TRUE(writer.open(folder.path(), "a", header()));
    for (uint64_t time = 1; time < 4; ++time)
        ASSERT_TRUE(writer.write(recorded({.time_ms = time, .size = 5}, 5)));
    EXPECT_EQ(content(folder / "a 0.kelvane"), "3 ms: 1/5 2/5 3/5");
    EXPECT_EQ(syncs, before);
    is_disk_busy = false;
}

// A network's takes all that is written, and tells only later that it had no room for it.
TEST_F(recordings, end_when_the_disk_has_lost_a_part) {
    recording_writer_t writer;
    ASSERT_TRUE(writer.open(folder.path(), "a", header()));
    sync_error = ENOSPC;
    EXPECT_TRUE(eventually([&] { return !writer.write(recorded({.time_ms = 1, .size = 5}, 5)); }));
    sync_error = 0;
}

// Lengths in a file are a stranger's word.
TEST_F(recordings, are_refused_where_they_are_none) {
    {
        recording_writer_t writer;
        ASSERT_TRUE(writer.open(folder.path(), "a", {}));
        ASSERT_TRUE(writer.write(recorded({.time_ms = 1, .size = 5}, 5)));
        writer.finish();
    }
    const std::string whole = read_file(folder / "a 0.kelvane");
    const auto changed = [&](size_t at, std::string_view bytes) {
        std::string text = whole;
        return text.replace(at, bytes.size(), bytes);
    };
    using namespace std::string_view_literals;
    const std::string long_head(2000, 0);
    const std::pair<std::string, const char*> files[] = {
        {whole, "1 ms: 1/5"},
        {"", "playback_file_damaged"},
        {whole.substr(0, 11), "playback_file_damaged"},
        {whole.substr(0, 50), "playback_file_damaged"},
        {changed(0, "K"), "playback_file_invalid"},
        {changed(8, "\xff\xff\xff\xff"sv), "playback_file_damaged"},
        {changed(12, "\0\0"sv), "playback_file_invalid"},
        {changed(12, "\0\3"sv), "playback_file_invalid"},
        {changed(12, "\0\2"sv), "1 ms: 1/5"},
        {changed(73, "\2"), "1 ms: 1/5"}, // flags that version 1 hasn't got
        {changed(12, "\0\2"sv).replace(73, 1, "\2"), "playback_file_invalid"},
        {whole + std::string("\0\3\0\2\x7f"sv) + "short", "1 ms: 1/5"},
        {whole + std::string("\0\7\0\2\xff\xff\xff\xff\x0f"sv) + "short", "1 ms: 1/5"},
        {whole + std::string("\4\0\0\2\1"sv) + std::string(1021, 0) + "x", "1 ms: 1/5 2/1"},
        {whole + std::string("\4\1\0\2\1"sv) + std::string(1022, 0) + "x", "1 ms: 1/5 damaged"},
    };
    for (size_t i = 0; i < std::size(files); ++i) {
        write_file(folder / "b.kelvane", files[i].first);
        EXPECT_EQ(content(folder / "b.kelvane"), files[i].second) << i;
    }
    EXPECT_EQ(content(folder / "none"), "playback_file_not_found");
    EXPECT_EQ(content(folder.path()), "playback_file_not_found");
    mkfifo((folder / "fifo").c_str(), 0600);
    EXPECT_EQ(content(folder / "fifo"), "playback_file_not_found");
}

TEST_F(recordings, never_share_a_file) {
    recording_writer_t writers[3];
    for (recording_writer_t& writer : writers)
        ASSERT_TRUE(writer.open(folder.path(), "100%n", {}));
    struct stat state;
    ASSERT_EQ(stat((folder / "100%n 2.kelvane").c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 07777, 0600u);
}

// --- On disks of their own, which no other process sees, and which go with this one

class disk_t {
public:
    disk_t(const string_t& path, const std::string& how) : path_(path) {
        mkdir(path.c_str(), 0755);
        if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_PRIVATE | MS_REC, nullptr) != 0)
            return;
        is_there = system((how + " " + path.c_str() + " 2>/dev/null").c_str()) == 0;
    }
    ~disk_t() {
        if (is_there)
            umount2(path_.c_str(), MNT_DETACH);
    }
    void freeze(bool on) const {
        const fd_handle_t folder(::open(path_.c_str(), O_RDONLY));
        EXPECT_EQ(ioctl(folder.fd(), on ? FIFREEZE : FITHAW, 0), 0);
    }
    bool is_there = false;

private:
    const string_t path_;
};

std::string new_ext4(const scratch_dir_t& folder, int megabytes) {
    const string_t image = folder / "image";
    const std::string made = "truncate -s " + std::to_string(megabytes) + "M " + image.c_str() +
                             " && mkfs.ext4 -q -m 20 " + image.c_str() + " && mount -o loop " + image.c_str();
    return made;
}

struct waiting_t { // for a recording's end
    std::atomic<bool> is_over = false;
    callable_t<void()> call() {
        return [this] { is_over = true; };
    }
    bool comes() const {
        for (int i = 0; i < 3000 && !is_over; ++i)
            sleep_ms(10);
        return is_over;
    }
};

// A user's recording takes none of the blocks that the disk keeps for root, and ends with a whole record.
TEST_F(recordings, end_in_order_when_the_disk_is_full) {
    const disk_t disk(folder / "disk", new_ext4(folder, 32));
    if (!disk.is_there)
        GTEST_SKIP() << "There are no disks to be made here.";
    chmod(folder.path().c_str(), 0755);
    ASSERT_EQ(chown((folder / "disk").c_str(), nobody, nobody), 0);
    waiting_t end;
    recording_queue_t queue({.user_id = nobody, .folder = folder / "disk/films", .name = "a", .header = {}},
                            end.call());
    const std::vector<uint8_t> record(100000, 1);
    uint64_t time = 0;
    for (; time < 600 && !end.is_over; ++time) {
        ASSERT_TRUE(queue.add({.time_ms = time, .size = 100000}, record));
        sleep_ms(1);
    }
    ASSERT_TRUE(end.comes());
    const string_t film = only_file(folder / "disk/films");
    struct stat state;
    ASSERT_EQ(stat(film.c_str(), &state), 0);
    EXPECT_EQ(state.st_uid, nobody);
    EXPECT_GT(state.st_size, 10 << 20);
    EXPECT_LT(state.st_size, 26 << 20) << "the last fifth is root's";
    recording_reader_t reader;
    ASSERT_TRUE(reader.open(film).is_success());
    uint64_t records = 0;
    while (reader.next())
        ++records;
    EXPECT_GT(records, 100u);
    EXPECT_EQ(reader.header().duration_ms, records - 1);
    EXPECT_EQ(reader.header().host_records, records);
    EXPECT_EQ(reader.header().bytes, static_cast<uint64_t>(state.st_size));
}

// Such as an encrypted one that he has mounted himself: it refuses root, and whoever isn't wholly him.
TEST_F(recordings, lie_in_a_users_own_file_system) {
    chmod(folder.path().c_str(), 0755);
    mkdir((folder / "disk").c_str(), 0755);
    ASSERT_EQ(chown((folder / "disk").c_str(), nobody, nobody), 0);
    const disk_t disk(folder / "disk",
                      "setpriv --reuid=65534 --regid=65534 --clear-groups bindfs --no-allow-other " +
                          std::string((folder / "disk").c_str()));
    if (!disk.is_there)
        GTEST_SKIP() << "A user can't mount anything here.";
    waiting_t end;
    {
        recording_queue_t queue(
            {.user_id = nobody, .folder = folder / "disk/my/films", .name = "a", .header = {}}, end.call());
        ASSERT_TRUE(queue.add({.time_ms = 7, .size = 3}, std::vector<uint8_t>(3)));
    }
    ASSERT_TRUE(end.comes());
    umount2((folder / "disk").c_str(), MNT_DETACH);
    const string_t film = folder / "disk/my/films/a 0.kelvane";
    EXPECT_EQ(content(film), "7 ms: 7/3");
    struct stat state;
    ASSERT_EQ(stat(film.c_str(), &state), 0);
    EXPECT_EQ(state.st_uid, nobody);
    EXPECT_EQ(state.st_mode & 07777, 0600u);
}

// Whoever adds to it never waits, and no more than 64 MiB do.
TEST_F(recordings, wait_for_a_disk_that_stands_still) {
    const disk_t disk(folder / "disk", new_ext4(folder, 200));
    if (!disk.is_there)
        GTEST_SKIP() << "There are no disks to be made here.";
    waiting_t end;
    std::optional<recording_queue_t> queue;
    queue.emplace(recording_queue_t::order_t{.folder = folder / "disk", .name = "a", .header = {}},
                  end.call());
    const std::vector<uint8_t> record(1 << 20, 1);
    const auto add = [&](uint64_t time) {
        return queue->add({.time_ms = time, .size = static_cast<uint32_t>(record.size())}, record) != nullptr;
    };
    ASSERT_TRUE(add(0));
    const string_t film = folder / "disk/a 0.kelvane";
    while (access(film.c_str(), F_OK) != 0)
        sleep_ms(1);
    disk.freeze(true);
    uint64_t taken = 1;
    while (taken < 200 && add(taken))
        ++taken;
    EXPECT_GE(taken, 60u);
    EXPECT_LE(taken, 67u);
    EXPECT_FALSE(end.is_over);
    disk.freeze(false);
    queue.reset();
    ASSERT_TRUE(end.comes());
    recording_reader_t reader;
    ASSERT_TRUE(reader.open(film).is_success());
    EXPECT_EQ(reader.header().duration_ms, taken - 1);
}

} // namespace
} // namespace app
