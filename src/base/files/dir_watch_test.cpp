#include "base/files/dir_watch.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "base/files/file_system.h"
#include "base/files/test_support.h"
#include "base/threads/poller.h"

namespace base {
namespace {

TEST(dir_watch, tells_of_changes_in_its_directory) {
    const scratch_dir_t directory;
    make_dir(directory / "a");
    make_dir(directory / "b");
    dir_watch_t watch;
    EXPECT_FALSE(watch.is_valid());
    EXPECT_LT(watch.drain(), 1);
    ASSERT_TRUE(watch.set_path(directory / "a"));

    poller_t poller;
    poller.add(watch, poll_read);
    EXPECT_EQ(poller.wait(10), wait_result_t::timed_out);
    child_process_t writer([&] {
        write_file(directory / "a/file", "text");
        return 0;
    });
    EXPECT_EQ(poller.wait(10000), wait_result_t::signalled);
    writer.wait();
    EXPECT_GT(watch.drain(), 0);
    EXPECT_LT(watch.drain(), 1);

    // Another directory starts without the notices of the first one.
    ASSERT_EQ(file_remove(directory / "a/file"), io_ok);
    ASSERT_TRUE(watch.set_path(directory / "b"));
    write_file(directory / "a/file", "text");
    EXPECT_EQ(poller.wait(10), wait_result_t::timed_out);
    for (const auto& change : {
             +[](const scratch_dir_t& d) { write_file(d / "b/file", "text"); },
             +[](const scratch_dir_t& d) { std::rename((d / "b/file").c_str(), (d / "a/moved").c_str()); },
             +[](const scratch_dir_t& d) { std::rename((d / "a/moved").c_str(), (d / "b/file").c_str()); },
             +[](const scratch_dir_t& d) { ASSERT_EQ(file_remove(d / "b/file"), io_ok); },
         }) {
        change(directory);
        EXPECT_EQ(poller.wait(10000), wait_result_t::signalled);
        while (watch.drain() > 0) {
        }
    }

    EXPECT_FALSE(watch.set_path(directory / "missing"));
    EXPECT_FALSE(watch.is_valid());
    EXPECT_EQ(watch.path(), "");
}

} // namespace
} // namespace base
