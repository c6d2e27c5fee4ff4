/*
 * Drives file_t through opening, moving, reading and writing on real files, and reads errno where
 * the result alone can't tell an end from an error.
 */
#include "base/files/file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <array>
#include <cerrno>

#include "base/files/test_support.h"

namespace base {
namespace {

using enum file_access_t;
using enum file_creation_t;

uint32_t mode_of(const string_t& path) {
    struct stat found;
    return stat(path.c_str(), &found) == 0 ? found.st_mode & 07777 : 0;
}

TEST(file, is_opened_created_or_emptied) {
    const scratch_dir_t directory;
    const string_t path = directory / "file";
    file_t file(path, file_access_t::read);
    EXPECT_FALSE(file.is_open());
    EXPECT_EQ(errno, ENOENT);

    EXPECT_TRUE(file.open(path, read_write, if_missing, 0640));
    EXPECT_EQ(mode_of(path), 0640u);
    EXPECT_EQ(file.write_text("some text"), 9u);
    EXPECT_TRUE(file.open(path, read_write, if_missing, 0600));
    EXPECT_EQ(file.size(), 9u);
    // The mode counts at creation alone: neither opening nor emptying the file turns 0640 into
    // 0600.
    EXPECT_TRUE(file.open(path, read_write, truncate, 0600));
    EXPECT_EQ(file.size(), 0u);
    EXPECT_EQ(mode_of(path), 0640u);
}

TEST(file, moves_reads_and_writes) {
    const scratch_dir_t directory;
    file_t file(directory / "file", read_write, truncate);
    file.write_text("0123456789");
    EXPECT_TRUE(file.seek(7));
    std::array<uint8_t, 8> buffer;
    // From 7, three of the ten bytes are left for a buffer of eight. A short count with errno 0
    // means the end.
    EXPECT_EQ(file.read_exact(buffer), 3u); // the end of the file is no error
    EXPECT_EQ(errno, 0);
    EXPECT_EQ(buffer[0], '7');

    // More than 2^32 bytes, so an offset cut to 32 bits would show. One byte lies behind
    // 4'999'999'999.
    EXPECT_TRUE(file.resize(5'000'000'000));
    EXPECT_TRUE(file.seek(4'999'999'999));
    EXPECT_EQ(file.read_exact(buffer), 1u);

    // This device refuses all writes as a full disk does.
    file_t full("/dev/full", read_write);
    EXPECT_EQ(full.write(buffer), 0u);
    EXPECT_EQ(errno, ENOSPC);
    EXPECT_EQ(file_t().size(), 0u);
}

} // namespace
} // namespace base
