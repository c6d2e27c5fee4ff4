/*
 * Sends records through the real logger into a trace file in a scratch folder and reads them back:
 * their format, the filters, a file that was deleted or renamed, and the cutting at 1 MiB while
 * processes or threads write together. Path, threshold, switch and role belong to the whole
 * process, so the fixture sets the path for each test, and a test that changes the threshold or
 * the switch puts it back. The last tests check exception texts, errno mapping and the file's
 * access rights.
 */
#include "base/errors/log.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <sstream>
#include <thread>
#include <vector>

#include "base/errors/call_logged.h"
#include "base/errors/exception.h"
#include "base/errors/io_result.h"
#include "base/files/test_support.h"

namespace base {
namespace {

class log_file : public testing::Test {
protected:
    // A new path also closes the descriptor of the file before; the next record opens the new one.
    void SetUp() override { log_set_file_path(path_); }

    // A file that doesn't exist yet reads as no lines, which is how a test sees that nothing was
    // written.
    std::vector<std::string> lines() const {
        std::ifstream file(path_.c_str());
        std::vector<std::string> found;
        for (std::string line; std::getline(file, line);)
            found.push_back(line);
        return found;
    }

    // Stands before path_, whose initializer uses it.
    const scratch_dir_t folder_;
    const string_t path_ = folder_ / "kelvane.trace";
    log_source_t log_{"resolver"};
};

TEST_F(log_file, holds_one_readable_line_for_each_record) {
    // These are 15 characters, the most that a role keeps. They overflow the column of 10, which
    // is only a minimum width.
    log_set_role("global_settings");
    log_context_id_set(12);
    log_write_l4(log_, "no answer from %S in %u ms\nforged line", string_t("host"), 250);
    log_context_id_set(0);
    // The message is cut to 1023 bytes before the columns are put in front, and the whole line
    // stays below its own limit of 1150.
    log_write_l6(log_, "%S", string_t(5000, 'x'));

    const auto written = lines();
    ASSERT_EQ(written.size(), 2u);
    // The blanks follow from the column widths: 24 and the 8 letters of "resolver" make 32, and 12
    // is filled up to four places.
    EXPECT_TRUE(std::regex_match(written[0],
                                 std::regex("  error \\d{4}-\\d\\d-\\d\\d \\d\\d:\\d\\d:\\d\\d\\.\\d{3} "
                                            "global_settings \\S+ +\\d+ +\\d+   12 "
                                            " {24}resolver - no answer from host in 250 ms forged line")))
        << written[0];
    EXPECT_TRUE(written[1].ends_with(" - " + std::string(1023, 'x')));
}

TEST_F(log_file, holds_the_exceptions_that_leave_a_call) {
    EXPECT_TRUE(call_logged(log_, [] {}));
    EXPECT_FALSE(call_logged(log_, [] { throw out_of_memory_exception_t(); }));
    EXPECT_FALSE(call_logged(log_, [] { throw std::runtime_error("not ours"); }));
    EXPECT_FALSE(call_logged(log_, [] { throw parse_exception_t("outside the family"); }));
    const auto written = lines();
    // Four calls leave three records, since the first one doesn't throw.
    ASSERT_EQ(written.size(), 3u);
    EXPECT_TRUE(written[0].starts_with("  error "));
    EXPECT_TRUE(written[0].ends_with("The program ran out of memory."));
    EXPECT_TRUE(written[1].ends_with("not ours"));
}

TEST_F(log_file, holds_only_the_records_that_are_wanted) {
    log_write_l7(log_, "below the threshold");
    log_set_switch(false);
    // The level is checked before anything is written, and the abort comes only behind a
    // successful write.
    log_write_l1(log_, "switched off, so the process lives");
    log_set_switch(true);
    EXPECT_EQ(lines().size(), 0u);

    log_set_threshold(7);
    log_write_l7(log_, "wanted");
    log_set_threshold(6);
    EXPECT_EQ(lines().size(), 1u);
}

TEST_F(log_file, has_a_line_between_processes) {
    log_separator();
    ASSERT_EQ(lines().size(), 1u);
    // 18 stars, each with a blank before it.
    EXPECT_EQ(lines()[0].size(), 36u);
}

TEST_F(log_file, ends_the_process_after_a_failed_internal_check) {
    // The record is written by a child process that dies of it; the parent then finds it in the
    // shared file.
    EXPECT_EXIT(log_write_l1(log_, "queue %i is lost", 3), testing::KilledBySignal(SIGABRT), "");
    ASSERT_EQ(lines().size(), 1u);
    EXPECT_TRUE(lines()[0].ends_with("queue 3 is lost"));
}

TEST_F(log_file, begins_anew_when_it_has_been_deleted) {
    log_write_l4(log_, "before");
    std::filesystem::remove(path_.c_str());
    // The logger still holds the deleted file open. It notices before writing that the path names
    // nothing any more, and creates a new file there.
    log_write_l4(log_, "behind");
    ASSERT_EQ(lines().size(), 1u);
    EXPECT_TRUE(lines()[0].ends_with("behind"));
}

TEST_F(log_file, begins_anew_when_it_has_been_renamed) {
    log_write_l4(log_, "before");
    std::filesystem::rename(path_.c_str(), (folder_ / "kelvane.trace.1").c_str());
    log_write_l4(log_, "behind");
    ASSERT_EQ(lines().size(), 1u);
    EXPECT_TRUE(lines()[0].ends_with("behind"));
}

TEST_F(log_file, goes_on_without_a_file) {
    log_set_file_path("/nowhere/kelvane.trace");
    testing::internal::CaptureStderr();
    errno = EACCES;
    // The folder is missing, so opening fails with ENOENT, the 2 in the output. Without a written
    // record even level 1 doesn't abort, and the caller's errno is put back.
    log_write_l1(log_, "can't be written");
    EXPECT_EQ(errno, EACCES);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Could not create the logfile (2)\nLogging error.");
}

// Every record is whole, and what is left of each writer is its newest records without a gap.
void expect_newest_records_without_gaps(const std::vector<std::string>& lines, int writers, int count) {
    const std::regex record(".* (w\\d) .* - record (\\d+) end");
    std::map<std::string, int> last;
    for (size_t i = 1; i < lines.size(); ++i) { // the first one may have been cut
        std::smatch match;
        ASSERT_TRUE(std::regex_match(lines[i], match, record)) << i << ": " << lines[i];
        const int number = std::stoi(match[2]);
        // The first number of a writer is taken as it comes, because its older records were cut
        // away. From then on each must be one higher: 500, then 501.
        const auto [previous, is_first] = last.try_emplace(match[1], number);
        if (!is_first) {
            ASSERT_EQ(number, ++previous->second) << match[1];
        }
    }
    ASSERT_EQ(last.size(), static_cast<size_t>(writers));
    for (const auto& [writer, number] : last)
        EXPECT_EQ(number, count - 1) << writer;
}

TEST_F(log_file, is_shared_by_processes_and_keeps_their_newest_records) {
    constexpr int writers = 3;
    constexpr int count = 20000;
    // They stay in step, so that none ends long before the others push its records out.
    void* const memory =
        mmap(nullptr, sizeof(pthread_barrier_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    // The barrier has to lie in shared memory and be marked as shared between processes; after
    // fork each child would otherwise wait at a copy of its own.
    auto* const in_step = static_cast<pthread_barrier_t*>(memory);
    pthread_barrierattr_t shared;
    pthread_barrierattr_init(&shared);
    pthread_barrierattr_setpshared(&shared, PTHREAD_PROCESS_SHARED);
    pthread_barrier_init(in_step, &shared, writers);

    std::array<pid_t, writers> children;
    for (int i = 0; i < writers; ++i) {
        // Nothing is logged before the fork, so each child opens the file itself. A flock belongs
        // to the open file description: with an inherited descriptor the children would hold one
        // lock in common and not keep each other out.
        children[i] = fork();
        if (children[i] != 0)
            continue;
        log_set_role(("w" + std::to_string(i)).c_str());
        for (int n = 0; n < count; ++n) {
            // Between two meetings the three write at most 3000 records of about 120 bytes, some
            // 360 KB. That fits into the 943719 bytes that a cut keeps, so the last records of
            // each writer survive.
            if (n % 1000 == 0)
                pthread_barrier_wait(in_step);
            log_write_l6(log_, "record %i end", n);
        }
        // Keeps the child from running on into the parent's checks.
        _exit(0);
    }
    for (const pid_t child : children) {
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    munmap(memory, sizeof(pthread_barrier_t));
    EXPECT_LE(std::filesystem::file_size(path_.c_str()), 1048576u);
    // 60000 records of over 100 bytes make more than 6 MB, so the file has been cut, and after a
    // cut it only grows from this size.
    EXPECT_GE(std::filesystem::file_size(path_.c_str()), 943719u);
    expect_newest_records_without_gaps(lines(), writers, count);
}

TEST_F(log_file, is_shared_by_threads) {
    constexpr int count = 5000;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            // The padding gives all records the same length, so a torn or mixed line shows by its
            // size.
            for (int n = 0; n < count; ++n)
                log_write_l6(log_, "%400i", n);
        });
    for (std::thread& thread : threads)
        thread.join();
    const auto written = lines();
    for (size_t i = 2; i < written.size(); ++i)
        ASSERT_EQ(written[i].size(), written[1].size());
}

TEST(exception, tells_what_happened) {
    const log_source_t log("codec");
    // The derived exceptions are sliced to exception_t here; their text survives because the base
    // holds it.
    const struct {
        exception_t error;
        const char* message;
    } cases[] = {
        {exception_t(), "An unknown error occurred."},
        {exception_t(log, "no frame"), "codec: no frame"},
        {invalid_argument_exception_t(), "An invalid argument was passed to a function."},
        {invalid_argument_exception_t("index"), "An invalid argument was passed as parameter \"index\"."},
        {unix_exception_t(13), "syscall failed (13)"},
        {unix_exception_t(13, "mkdir"), "mkdir (13)"},
        {strconv_exception_t("x", "bool"), "String conversion error: \"x\" -> bool"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.error.message(), c.message);
}

TEST(io_result, comes_from_system_errors) {
    const std::pair<int, io_result_t> cases[] = {
        {EACCES, io_access_denied},
        {EROFS, io_access_denied},
        {ENOENT, io_file_not_found},
        {EAGAIN, io_file_busy},
        {EEXIST, io_already_exists},
        {ENOTEMPTY, io_unknown_error},
        {95, io_not_implemented},
        {ENAMETOOLONG, io_invalid_path},
        {0, io_unknown_error},
        {96, io_unknown_error},
    };
    // 95 is ENOTSUP on Linux.
    for (const auto& [error, result] : cases)
        EXPECT_EQ(errno_to_io_result(error), result) << error;
    EXPECT_STREQ(io_result_name(15), "io_filename_too_long");
    EXPECT_STREQ(io_result_name(io_connection_lost), "io_connection_lost");
    // 15 is the last number of the first block, and 16 lies in the gap before 100.
    EXPECT_STREQ(io_result_name(16), "unknown");
    EXPECT_STREQ(io_result_key(12), "kl.file_manager.error.unknown");
}

TEST_F(log_file, is_for_its_owner_alone) {
    write_file(path_, "");
    chmod(path_.c_str(), 0644); // as older ones are
    // The mode given to open counts only for a file it creates, so an existing one gets its rights
    // changed once it is open.
    log_write_l4(log_, "a secret");
    struct stat state;
    ASSERT_EQ(stat(path_.c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 07777, 0600u);
}

} // namespace
} // namespace base
