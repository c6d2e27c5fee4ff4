/*
 * Shares memory with a forked child, then tries to change the size of sealed memory and to open
 * descriptors that lack the seals.
 */
#include "base/files/shared_memory.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include "base/files/test_support.h"

namespace base {
namespace {

uint8_t& byte(const shared_memory_t& memory, size_t place) {
    return static_cast<uint8_t*>(memory.data())[place];
}

TEST(shared_memory, is_the_same_in_both_processes) {
    shared_memory_t memory;
    const fd_handle_t descriptor = memory.create(1 << 20);
    ASSERT_TRUE(memory.is_valid());
    // The child reads this 7 at the far end and writes 8 to the first byte, so the data is seen to
    // pass both ways.
    byte(memory, memory.size() - 1) = 7;
    child_process_t other([&] {
        shared_memory_t same;
        if (!same.open(descriptor) || same.size() != 1 << 20)
            return 1;
        byte(same, 0) = static_cast<uint8_t>(byte(same, same.size() - 1) + 1);
        return 0;
    });
    EXPECT_EQ(other.wait(), 0);
    EXPECT_EQ(byte(memory, 0), 8);
}

// Who reads beyond the end of a file is killed.
TEST(shared_memory, cant_be_cut_short) {
    shared_memory_t memory;
    const fd_handle_t descriptor = memory.create(8192);
    EXPECT_NE(ftruncate(descriptor.fd(), 0), 0);
    EXPECT_NE(ftruncate(descriptor.fd(), 1 << 20), 0);
    EXPECT_NE(fcntl(descriptor.fd(), F_ADD_SEALS, F_SEAL_WRITE), 0);
    // The last byte is still backed by memory; had the file been cut, this write would end the
    // process with SIGBUS.
    byte(memory, 8191) = 1;

    // The size is right and sealing is allowed, but no seal is set.
    const fd_handle_t unsealed(memfd_create("test", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    ASSERT_EQ(ftruncate(unsealed.fd(), 8192), 0);
    EXPECT_FALSE(memory.open(unsealed));
    const scratch_dir_t scratch;
    write_file(scratch / "file", "content");
    EXPECT_FALSE(memory.open(fd_handle_t(open((scratch / "file").c_str(), O_RDWR | O_CLOEXEC))));
    EXPECT_FALSE(memory.open(fd_handle_t()));
    // The mapping from create is gone as well, dropped by the first open that failed.
    EXPECT_FALSE(memory.is_valid());
}

} // namespace
} // namespace base
