#include "base/files/file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <array>
#include <vector>

#include "base/errors/exception.h"
#include "base/files/file_system.h"
#include "base/files/test_support.h"

namespace base {
namespace {

using enum file_access_t;
using enum file_creation_t;

uint32_t mode_of(const string_t& path) {
    struct stat found;
    return stat(path.c_str(), &found) == 0 ? found.st_mode & 07777 : 0;
}

template <class Call>
uint32_t code_of(Call call) {
    try {
        call();
    } catch (const file_io_exception_t& error) {
        return error.error_code();
    }
    return io_ok;
}

TEST(file, is_opened_created_or_emptied) {
    const scratch_dir_t directory;
    const string_t path = directory / "file";
    file_t file(path, file_access_t::read);
    EXPECT_FALSE(file.is_open());
    EXPECT_EQ(file.last_error(), io_file_not_found);

    EXPECT_TRUE(file.open(path, read_write, if_missing, 0640));
    EXPECT_EQ(file.last_error(), io_ok);
    EXPECT_EQ(mode_of(path), 0640u);
    EXPECT_EQ(file.write_text("some text"), 9u);
    EXPECT_TRUE(file.open(file.path(), read_write, if_missing, 0600));
    EXPECT_EQ(file.size(), 9u);
    EXPECT_TRUE(file.open(path, read_write, truncate, 0600));
    EXPECT_EQ(file.size(), 0u);
    EXPECT_EQ(mode_of(path), 0640u);
}

TEST(file, moves_reads_and_writes) {
    const scratch_dir_t directory;
    file_t file(directory / "file", read_write, truncate);
    file.write_text("0123456789");
    EXPECT_TRUE(file.seek(-4, seek_from_t::end));
    EXPECT_TRUE(file.seek(1, seek_from_t::current));
    EXPECT_EQ(file.tell(), 7u);
    std::array<uint8_t, 8> buffer;
    EXPECT_EQ(file.read_exact(buffer), 3u); // the end of the file is no error
    EXPECT_EQ(buffer[0], '7');
    EXPECT_EQ(code_of([&] { file.read(buffer); }), io_end_of_file);
    EXPECT_EQ(file.last_error(), io_ok);

    EXPECT_TRUE(file.seek(0));
    EXPECT_EQ(file.read(buffer), 8u);
    EXPECT_TRUE(file.resize(5'000'000'000));
    EXPECT_TRUE(file.seek(4'999'999'999));
    EXPECT_EQ(file.read(buffer), 1u);
}

TEST(file, keeps_its_error_until_it_is_opened_again) {
    const scratch_dir_t directory;
    std::array<uint8_t, 4> buffer = {};
    file_t closed;
    EXPECT_EQ(closed.size(), 0u);
    EXPECT_EQ(closed.last_error(), io_invalid_handle);
    EXPECT_EQ(code_of([&] { closed.write_all(buffer); }), io_invalid_handle);
    EXPECT_EQ(code_of([&] { closed.read(buffer); }), io_invalid_handle);

    write_file(directory / "file", "text");
    file_t file(directory / "file", file_access_t::read);
    EXPECT_EQ(file.write(buffer), 0u); // it is open for reading only
    EXPECT_EQ(code_of([&] { file.write_all(buffer); }), io_invalid_handle);
    EXPECT_EQ(code_of([&] { file.read(buffer); }), io_invalid_handle);
    file.open(directory / "file", file_access_t::read);
    EXPECT_EQ(file.read(buffer), 4u);

    file_t full("/dev/full", read_write);
    EXPECT_EQ(code_of([&] { full.write_all(buffer); }), io_unknown_error);
}

TEST(file, takes_times_and_permissions) {
    const scratch_dir_t directory;
    const string_t path = directory / "file";
    file_t file(path, read_write, truncate, 0600);
    file.set_times(1'000'000'000, 1'234'567'891'500'000);
    EXPECT_EQ(file_mtime_us(path), 1'234'567'891'000'000);
    EXPECT_EQ(mode_of(path), 0600u);
    file.set_times(0, 0, 0444);
    EXPECT_EQ(file_mtime_us(path), 0);
    EXPECT_EQ(mode_of(path), 0444u);
}

TEST(file, is_locked_by_one_process_at_a_time) {
    constexpr int processes = 4, rounds = 200;
    const scratch_dir_t directory;
    const string_t path = directory / "counter";
    write_file(path, std::string(1, '\0') + '\0');
    std::vector<child_process_t> all;
    for (int i = 0; i < processes; ++i) {
        all.emplace_back([&] {
            for (int round = 0; round < rounds; ++round) {
                file_t file(path, read_write);
                std::array<uint8_t, 2> count;
                if (!file.lock(true) || file.read_exact(count) != 2)
                    return 1;
                count[1] += ++count[0] == 0;
                file.seek(0);
                file.write_all(count);
                file.unlock();
            }
            return 0;
        });
    }
    for (auto& process : all)
        EXPECT_EQ(process.wait(), 0);
    const std::string count = read_file(path);
    EXPECT_EQ(static_cast<uint8_t>(count[0]) + 256 * static_cast<uint8_t>(count[1]), processes * rounds);
}

} // namespace
} // namespace base
