/*
 * Sets root against a user with uid 65534: the fixture makes one folder of root's with a secret in
 * it and one that is the user's, and the tests update files in both. Child processes act as the
 * user where a process has to be his, and a pipe tells the parent when a child has tried its
 * locks. The last test uses owner_rights_t directly, to see which thread it changes and for how
 * long.
 */
#include "base/files/owner_rights.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/file_update.h"
#include "base/files/test_support.h"
#include "base/threads/msg_loop.h"

namespace base {
namespace {

constexpr uint32_t nobody = 65534;

// A folder of root's and one of a user, who does what users can do there.
class foreign_folder : public testing::Test {
protected:
    void SetUp() override {
        if (geteuid() != 0)
            GTEST_SKIP() << "Only root meets the folders of others.";
        // mkdtemp makes the directory with mode 0700, so the user couldn't even reach his own
        // folder in it.
        chmod(dir.path().c_str(), 0755);
        for (const char* name : {"root", "user"})
            mkdir((dir / name).c_str(), 0755);
        ASSERT_EQ(chown((dir / "user").c_str(), nobody, nobody), 0);
        write_file(secret, "root's");
        chmod(secret.c_str(), 0640);
    }

    static child_process_t as_user(const std::function<void()>& call) {
        return child_process_t([&] {
            // The group goes first: once the user id is no longer root's, setgid to another group
            // is refused.
            if (setgid(nobody) != 0 || setuid(nobody) != 0)
                return 1;
            call();
            return 0;
        });
    }
    static fs_error_t update(const string_t& path) {
        return file_update(path, 0666, [](const string_t& text) { return text + "+"; });
    }
    void expect_untouched() const {
        struct stat state;
        ASSERT_EQ(stat(secret.c_str(), &state), 0);
        EXPECT_EQ(state.st_mode & 07777, 0640u);
        EXPECT_EQ(state.st_uid, 0u);
        EXPECT_EQ(read_file(secret), "root's");
        // The one entry is the secret; a second would be a file made through a link.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator((dir / "root").c_str()), {}), 1);
    }

    const scratch_dir_t dir;
    const string_t secret = dir / "root/secret";
};

TEST_F(foreign_folder, leads_root_nowhere) {
    const string_t path = dir / "user/settings";
    const std::pair<const char*, std::function<int()>> traps[] = {
        {"a link to a file", [&] { return symlink(secret.c_str(), path.c_str()); }},
        {"a link to a file that isn't there",
         [&] { return symlink((dir / "root/new").c_str(), path.c_str()); }},
        {"a hard link", [&] { return link(secret.c_str(), path.c_str()); }},
        {"a link in the place of the lock",
         [&] { return symlink(secret.c_str(), (path + ".lock").c_str()); }},
        {"a fifo", [&] { return mkfifo(path.c_str(), 0666); }},
        {"a device", [&] { return symlink("/dev/zero", path.c_str()); }},
        {"a file of 1 TB",
         [&] {
             // With mode 0666 the user may open this file of root's, so missing permissions can't
             // explain a failure. Its 1 << 40 bytes are a hole that takes no blocks.
             write_file(path, "");
             chmod(path.c_str(), 0666);
             return truncate(path.c_str(), off_t{1} << 40);
         }},
    };
    for (const auto& [name, set] : traps) {
        SCOPED_TRACE(name);
        ASSERT_EQ(set(), 0);
        EXPECT_NE(update(path), io_ok);
        string_t text;
        EXPECT_TRUE(file_read_text(path, text) != io_ok || text.is_empty());
        expect_untouched();
        unlink(path.c_str());
        unlink((path + ".lock").c_str());
    }

    ASSERT_EQ(symlink((dir / "root").c_str(), (dir / "user/folder").c_str()), 0);
    // lchown changes the link itself; chown would follow it and give root's folder away.
    ASSERT_EQ(lchown((dir / "user/folder").c_str(), nobody, nobody), 0);
    EXPECT_NE(update(dir / "user/folder/new"), io_ok);
    expect_untouched();
}

TEST_F(foreign_folder, gets_files_that_are_the_users) {
    const string_t path = dir / "user/settings";
    EXPECT_EQ(update(path), io_ok);
    // The inner _exit sets the status: 2 is a failed update, while 1 from as_user is a failed
    // change of user.
    EXPECT_EQ(as_user([&] { _exit(update(path) == io_ok ? 0 : 2); }).wait(), 0);
    EXPECT_EQ(update(path), io_ok);
    EXPECT_EQ(read_file(path), "+++");
}

TEST_F(foreign_folder, keeps_root_waiting_for_a_second_only) {
    const string_t path = dir / "user/settings";
    ASSERT_EQ(update(path), io_ok);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    child_process_t user = as_user([&] {
        // There is no O_CREAT here, so the lock file has to be there from the update above. The
        // byte is written after flock, and pause then keeps the process and its lock alive.
        flock(open((path + ".lock").c_str(), O_RDWR), LOCK_EX);
        (void)!write(ends[1], "", 1);
        pause();
    });
    char byte;
    ASSERT_EQ(read(ends[0], &byte, 1), 1);
    EXPECT_NE(update(path), io_ok);
    user.kill();
    // kill also waits for the child's end, so its lock is gone by now.
    EXPECT_EQ(update(path), io_ok);
}

// Whoever may read root's file can lock it; the lock that counts is another one.
TEST_F(foreign_folder, has_no_lock_on_roots_files) {
    const string_t path = dir / "root/settings";
    ASSERT_EQ(update(path), io_ok);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const child_process_t user = as_user([&] {
        // flock grants an exclusive lock even on a descriptor that is open for reading only.
        const bool holds_file = flock(open(path.c_str(), O_RDONLY), LOCK_EX) == 0;
        const bool opens_lock = open((path + ".lock").c_str(), O_RDONLY) >= 0;
        (void)!write(ends[1], holds_file && !opens_lock ? "y" : "n", 1);
        pause();
    });
    char answer;
    ASSERT_EQ(read(ends[0], &answer, 1), 1);
    EXPECT_EQ(answer, 'y');
    EXPECT_EQ(update(path), io_ok);
}

TEST_F(foreign_folder, takes_the_rights_of_one_thread_and_gives_them_back) {
    const auto can_read = [&] {
        // access goes by the real user id, which stays root's, and shows that the file is there.
        // open goes by the file system id, the one that is borrowed.
        return access(secret.c_str(), F_OK) == 0 && open(secret.c_str(), O_RDONLY) >= 0;
    };
    msg_loop_t other;
    other.start("other");
    {
        const owner_rights_t rights(dir / "user/any/file");
        EXPECT_TRUE(rights.are_borrowed());
        EXPECT_FALSE(can_read());
        EXPECT_TRUE(other.send([&] { EXPECT_TRUE(can_read()); }));
        // The file system id is already 65534 here, so this object borrows nothing and its end
        // gives nothing back.
        const owner_rights_t inner(dir / "root/file");
        EXPECT_FALSE(can_read());
    }
    EXPECT_TRUE(can_read());
    EXPECT_FALSE(owner_rights_t(dir / "root/file").are_borrowed());
}

} // namespace
} // namespace base
