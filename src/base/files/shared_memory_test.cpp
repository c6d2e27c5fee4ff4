#include "base/files/shared_memory.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <atomic>
#include <vector>

#include "base/files/named_mutex.h"
#include "base/files/test_support.h"

namespace base {
namespace {

// Names that no other run of the tests uses; their objects go with the fixture.
class shared_objects : public testing::Test {
protected:
    ~shared_objects() override { remove_all(); }

    ipc_object_name_t name(const char* name) {
        names_.emplace_back(ipc_object_kind_t::global, name, string_t("test" + std::to_string(getpid())));
        return names_.back();
    }
    void remove_all() {
        for (const auto& made : names_)
            shm_unlink(made.full_name().c_str());
    }

private:
    std::vector<ipc_object_name_t> names_;
};

using shared_memory = shared_objects;
using named_mutex = shared_objects;

TEST(ipc_object_name, tells_objects_apart) {
    using enum ipc_object_kind_t;
    const ipc_object_name_t table(global, "621_gsystem", "kl");
    EXPECT_EQ(table.with_suffix("shm").full_name(), "kl_621_gsystem_shm");
    EXPECT_EQ(table.with_suffix(""), table);
    EXPECT_NE(table, ipc_object_name_t(local, "621_gsystem", "kl"));
    EXPECT_NE(table, ipc_object_name_t(global, "621_gsystem", "xy"));

    EXPECT_EQ(ipc_object_name_t(numbered, "started", "kl", 0), ipc_object_name_t(global, "started", "kl"));
    EXPECT_NE(ipc_object_name_t(numbered, "started", "kl", 1),
              ipc_object_name_t(numbered, "started", "kl", 2));
    EXPECT_EQ(ipc_object_name_t(global, "started", "kl", 1), ipc_object_name_t(global, "started", "kl", 2));
    EXPECT_FALSE(ipc_object_name_t("kl").is_set());
}

TEST_F(shared_memory, is_the_same_in_every_process) {
    const auto table = name("table");
    shared_memory_t memory;
    EXPECT_FALSE(memory.open_existing(table));
    ASSERT_TRUE(memory.open_or_create(table, 1 << 20));
    EXPECT_TRUE(memory.was_created());
    memory.bytes().back() = 7;

    child_process_t other([&] {
        shared_memory_t same;
        if (!same.open_existing(table) || same.size() != 1 << 20 || same.was_created())
            return 1;
        same.bytes().front() = same.bytes().back() + 1;
        return 0;
    });
    EXPECT_EQ(other.wait(), 0);
    EXPECT_EQ(memory.bytes().front(), 8);

    // The creator's size holds for whoever comes later.
    ASSERT_TRUE(memory.open_or_create(table, 16));
    EXPECT_FALSE(memory.was_created());
    EXPECT_EQ(memory.size(), 1u << 20);
}

TEST_F(shared_memory, is_made_anew_after_a_leftover) {
    const auto mailbox = name("mailbox");
    shared_memory_t memory;
    ASSERT_TRUE(memory.create(mailbox, 100));
    memory.bytes().front() = 1;
    EXPECT_FALSE(memory.create(mailbox, 200));
    EXPECT_FALSE(memory.is_valid());
    ASSERT_TRUE(memory.create(mailbox, 200));
    EXPECT_EQ(memory.size(), 200u);
    EXPECT_EQ(memory.bytes().front(), 0);
}

// Whoever dies between creating an object and sizing it leaves this behind.
TEST_F(shared_memory, of_size_zero_counts_as_not_yet_made) {
    const auto table = name("unsized");
    close(shm_open(table.full_name().c_str(), O_RDWR | O_CREAT, 0777));
    shared_memory_t memory;
    EXPECT_FALSE(memory.open_existing(table));
    ASSERT_TRUE(memory.open_or_create(table, 64));
    EXPECT_TRUE(memory.was_created());
    EXPECT_EQ(memory.size(), 64u);
}

// The creator waits here with everything half made, and the others must wait for it.
TEST_F(shared_memory, is_seen_only_when_it_is_prepared) {
    const auto table = name("slow");
    const auto open_it = [&] {
        shared_memory_t memory;
        const auto prepare = [&] {
            if (!memory.was_created())
                return;
            usleep(20000);
            memory.bytes().front() = 1;
        };
        return memory.open_or_create(table, 64, prepare) && memory.bytes().front() == 1 ? 0 : 1;
    };
    std::vector<child_process_t> processes;
    for (int i = 0; i < 8; ++i)
        processes.emplace_back(open_it);
    for (auto& process : processes)
        EXPECT_EQ(process.wait(), 0);
}

TEST_F(named_mutex, is_created_by_one_of_many_processes_and_keeps_them_apart) {
    constexpr int processes = 50, rounds = 200;
    constexpr int failed = 2;
    const auto mutex_name = name("mutex");
    const auto counter_name = name("counter");
    shared_memory_t memory;
    ASSERT_TRUE(memory.create(counter_name, 64));
    auto* const start = static_cast<std::atomic<bool>*>(memory.data());
    auto* const counter = static_cast<volatile int*>(memory.data()) + 1;

    std::vector<child_process_t> all;
    for (int i = 0; i < processes; ++i) {
        all.emplace_back([&] {
            while (!*start)
                usleep(100);
            named_mutex_t mutex;
            if (!mutex.open(mutex_name))
                return failed;
            for (int round = 0; round < rounds; ++round) {
                if (mutex.lock() != 0 || mutex.lock() != 0) // its holder may lock it again
                    return failed;
                *counter = *counter + 1;
                if (mutex.unlock() != 0 || mutex.unlock() != 0)
                    return failed;
            }
            return mutex.was_created() ? 1 : 0;
        });
    }
    *start = true;
    int creators = 0;
    for (auto& process : all) {
        const int result = process.wait();
        EXPECT_LE(result, 1);
        creators += result;
    }
    EXPECT_EQ(creators, 1);
    EXPECT_EQ(*counter, processes * rounds);
}

TEST_F(named_mutex, outlives_holders_that_are_killed) {
    const auto mutex_name = name("mutex");
    const auto counter_name = name("counter");
    shared_memory_t memory;
    ASSERT_TRUE(memory.create(counter_name, 64));
    auto* const held = static_cast<std::atomic<int>*>(memory.data());
    auto* const counter = static_cast<volatile int*>(memory.data()) + 1;
    named_mutex_t mutex(mutex_name);
    ASSERT_TRUE(mutex.is_valid());

    for (int killed = 1; killed <= 3; ++killed) {
        child_process_t holder([&] {
            named_mutex_t same(mutex_name);
            same.lock();
            ++*held;
            pause();
            return 0;
        });
        while (*held < killed)
            usleep(100);

        // Some wait already when it dies, others come later.
        constexpr int rounds = 500;
        const auto count = [&] {
            named_mutex_t same(mutex_name);
            for (int round = 0; round < rounds; ++round) {
                if (same.lock() != 0)
                    return 1;
                *counter = *counter + 1;
                if (same.unlock() != 0)
                    return 1;
            }
            return 0;
        };
        std::vector<child_process_t> others;
        others.emplace_back(count);
        others.emplace_back(count);
        usleep(5000);
        holder.kill();
        others.emplace_back(count);
        for (auto& other : others)
            EXPECT_EQ(other.wait(), 0);
        EXPECT_EQ(*counter, killed * 3 * rounds);
        EXPECT_EQ(mutex.lock(), 0);
        EXPECT_EQ(mutex.unlock(), 0);
    }
}

// The service of a global installation belongs to root, and the processes at the screen to a user.
TEST_F(named_mutex, is_shared_by_all_users) {
    if (getuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    const auto mutex_name = name("mutex");
    named_mutex_t mutex(mutex_name);
    ASSERT_TRUE(mutex.was_created());
    child_process_t user([&] {
        if (setgid(65534) != 0 || setuid(65534) != 0)
            return 1;
        named_mutex_t same(mutex_name);
        return same.lock();
    });
    EXPECT_EQ(user.wait(), 0);
}

TEST_F(named_mutex, works_whenever_its_creator_died) {
    // Sized, and not a byte of it initialised.
    const auto unprepared = name("unprepared");
    ASSERT_TRUE(shared_memory_t().create(unprepared, sizeof(pthread_mutex_t)));
    EXPECT_TRUE(named_mutex_t(unprepared).was_created());
    EXPECT_FALSE(named_mutex_t(unprepared).was_created());

    const auto mutex_name = name("mutex");
    for (int i = 0; i < 50; ++i) {
        child_process_t creator([&] {
            named_mutex_t mutex(mutex_name);
            return mutex.lock();
        });
        usleep(i * 20);
        creator.kill();
        named_mutex_t mutex(mutex_name);
        ASSERT_EQ(mutex.lock(), 0);
        ASSERT_EQ(mutex.lock(), 0);
        ASSERT_EQ(mutex.unlock(), 0);
        ASSERT_EQ(mutex.unlock(), 0);
        remove_all();
    }
}

TEST_F(named_mutex, is_free_when_its_holder_closes_it) {
    const auto mutex_name = name("mutex");
    named_mutex_t mutex(mutex_name);
    child_process_t holder([&] {
        named_mutex_t same(mutex_name);
        return same.lock() || same.lock();
    });
    EXPECT_EQ(holder.wait(), 0);
    EXPECT_EQ(mutex.lock(), 0);
}

TEST_F(named_mutex, refuses_what_is_none) {
    const auto mutex_name = name("mutex");
    shared_memory_t memory;
    ASSERT_TRUE(memory.create(mutex_name, 8));
    named_mutex_t mutex(mutex_name);
    EXPECT_FALSE(mutex.is_valid());
    EXPECT_EQ(mutex.lock(), EINVAL);
}

} // namespace
} // namespace base
