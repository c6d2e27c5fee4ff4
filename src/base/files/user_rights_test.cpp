/*
 * Lets one thread of a root process take the rights of uid 65534, while the main thread checks
 * that it has kept its own. Two atomics order the steps: number announces that the rights are
 * taken, and is_over keeps the thread alive until the child has tried to signal it.
 */
#include "base/files/user_rights.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <thread>

#include "base/files/test_support.h"
#include "base/threads/waitable.h"

namespace base {
namespace {

constexpr uint32_t nobody = 65534;

TEST(user_rights, are_taken_by_one_thread_only) {
    if (geteuid() != 0)
        GTEST_SKIP() << "Only root can give its rights away.";
    const scratch_dir_t folder;
    chmod(folder.path().c_str(), 0777);
    const string_t secret = folder / "secret", own = folder / "own";
    write_file(secret, "root's");
    chmod(secret.c_str(), 0600);
    const auto can_open = [](const string_t& path, int flags) {
        return fd_handle_t(::open(path.c_str(), flags, 0600)).fd() >= 0;
    };
    std::atomic<int> number = 0;
    std::atomic<bool> is_over = false;
    std::thread thread([&] {
        take_user_rights(nobody);
        EXPECT_FALSE(can_open(secret, O_RDONLY));
        // O_EXCL makes sure that the file is created here, so its owner, checked at the end, shows
        // whose rights were used.
        EXPECT_TRUE(can_open(own, O_WRONLY | O_CREAT | O_EXCL));
        number = gettid();
        number.notify_one();
        is_over.wait(false);
    });
    number.wait(0);
    EXPECT_TRUE(can_open(secret, O_RDONLY));
    // Whose rights it has may not reach it, and through it the whole process.
    child_process_t user([&] {
        if (setgid(nobody) != 0 || setuid(nobody) != 0)
            return 1;
        // A thread's number given to kill reaches its whole process. The signal is refused because
        // the thread's real and saved user ids are still root's.
        return kill(number, SIGTERM) == 0 ? 2 : 0;
    });
    EXPECT_EQ(user.wait(), 0);
    is_over = true;
    is_over.notify_one();
    thread.join();
    struct stat state;
    ASSERT_EQ(stat(own.c_str(), &state), 0);
    EXPECT_EQ(state.st_uid, nobody);
}

} // namespace
} // namespace base
