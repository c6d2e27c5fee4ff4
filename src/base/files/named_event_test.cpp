/*
 * Checks that a signal sent through the pipes in /tmp wakes a poller in another process, under
 * another user, and on the next slot when the first is full. Signals are bytes that stay in a pipe
 * while somebody has it open, so a test may send first and wait afterwards. The pipes outlast the
 * events, and the fixture therefore removes them by name.
 */
#include "base/files/named_event.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "base/errors/exception.h"
#include "base/files/test_support.h"
#include "base/threads/event.h"
#include "base/threads/poller.h"

namespace base {
namespace {

class named_event : public testing::Test {
protected:
    ~named_event() override { remove_files(); }
    void remove_files() {
        // The memory of the mutex under which the slots are created. It outlasts its users like
        // the pipes.
        shm_unlink(name_.with_suffix("event_mtx").full_name().c_str());
        for (int slot = 0; slot < 4; ++slot)
            std::filesystem::remove(pipe_path(slot));
    }
    std::string pipe_path(int slot) const {
        return "/tmp/" + scope_ + "_wake_subevt_" + std::to_string(slot);
    }

    // The process number keeps test runs at the same time apart. name_ is built from this member,
    // which must stay declared before it.
    const std::string scope_ = "test" + std::to_string(getpid());
    const ipc_object_name_t name_{ipc_object_kind_t::global, "wake", scope_};
};

// Makes a new poller for each call. What it doesn't take stays in the pipe for the next one.
wait_result_t wait(waitable_t& event, uint32_t timeout_ms, uint32_t slot = 0) {
    poller_t poller(slot);
    poller.add(event, poll_read);
    return poller.wait(timeout_ms);
}

TEST_F(named_event, reports_each_signal_of_another_process) {
    named_event_t event;
    EXPECT_FALSE(event.is_valid());
    event.signal(); // nobody to wake
    ASSERT_TRUE(event.open(name_));
    EXPECT_EQ(wait(event, 10), wait_result_t::timed_out);

    child_process_t other([&] {
        named_event_t same(name_);
        same.signal();
        same.signal();
        return 0;
    });
    EXPECT_EQ(wait(event, 10000), wait_result_t::signalled);
    EXPECT_EQ(other.wait(), 0);
    // Two signals are two bytes, reported one by one. The second outlives its sender, as this
    // process holds the pipe open.
    EXPECT_EQ(wait(event, 10000), wait_result_t::signalled);
    EXPECT_EQ(wait(event, 10), wait_result_t::timed_out);
    event.close();
    EXPECT_FALSE(event.is_valid());
}

// The service of a global installation belongs to root, and the processes at the screen to a user.
TEST_F(named_event, wakes_across_users) {
    if (getuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    for (const bool is_root_first : {true, false}) {
        SCOPED_TRACE(is_root_first);
        named_event_t event;
        if (is_root_first) {
            ASSERT_TRUE(event.open(name_));
        }
        child_process_t user([&] {
            // The group goes first: after setuid the process may no longer change it.
            if (setgid(65534) != 0 || setuid(65534) != 0)
                return 1;
            named_event_t same(name_);
            same.signal();
            // Stays alive with the pipe open. Where the user comes first, the signal would vanish
            // with the last one to close the pipe, before root has opened it.
            return pause();
        });
        if (!is_root_first) {
            while (!std::filesystem::exists(pipe_path(0)))
                usleep(1000);
            ASSERT_TRUE(event.open(name_));
        }
        EXPECT_EQ(wait(event, 10000), wait_result_t::signalled);
        // The next round must create its pipes anew, with the other user as their owner.
        remove_files();
    }
}

TEST_F(named_event, wakes_the_next_slot_when_one_has_no_room) {
    named_event_t event(name_);
    event.set_slot_count(2);
    event.set_slot_count(1); // keeps both
    event.signal();
    EXPECT_EQ(wait(event, 10, 1), wait_result_t::timed_out);
    EXPECT_EQ(wait(event, 10, 0), wait_result_t::signalled);

    // The system rounds this up to the least size it allows and returns that, for example 4096.
    const int room = fcntl(event.fd(), F_SETPIPE_SZ, 1);
    ASSERT_EQ(fcntl(event.fd_for(1), F_SETPIPE_SZ, 1), room);
    // With room for 4096, slot 0 takes that many signals and the 4097th goes to slot 1.
    for (int i = 0; i < room + 1; ++i)
        event.signal();
    EXPECT_EQ(wait(event, 10, 1), wait_result_t::signalled);
    EXPECT_EQ(wait(event, 10, 1), wait_result_t::timed_out);
    // Slot 1 is empty again and takes half of them. The rest find both pipes full and are dropped,
    // and signal() must not block on them.
    for (int i = 0; i < 2 * room; ++i)
        event.signal(); // beyond what both hold
    // An open event throws for a slot it doesn't have, while a closed one gives -1.
    EXPECT_THROW(event.fd_for(2), invalid_argument_exception_t);
    EXPECT_THROW(event.acknowledge(2), invalid_argument_exception_t);
}

// Anybody may put something into /tmp under the event's name.
TEST_F(named_event, opens_nothing_but_a_pipe) {
    scratch_dir_t directory;
    write_file(directory / "secret", "secret");
    // The link already fails to open. The plain file opens and is then refused for its kind.
    for (const bool is_link : {true, false}) {
        if (is_link)
            std::filesystem::create_symlink(std::string((directory / "secret").c_str()), pipe_path(0));
        else
            write_file(pipe_path(0), "secret");
        named_event_t event;
        EXPECT_FALSE(event.open(name_));
        event.signal();
        // Through the link this reads its target. A signal written to either would have left
        // "*ecret".
        EXPECT_EQ(read_file(pipe_path(0)), "secret");
        std::filesystem::remove(pipe_path(0));
    }
}

} // namespace
} // namespace base
