#include "base/files/file_system.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/stat.h>

#include <filesystem>
#include <vector>

#include "base/errors/exception.h"
#include "base/files/test_support.h"

namespace base {
namespace {

void link_to(const string_t& target, const string_t& link) {
    std::filesystem::create_symlink(target.c_str(), link.c_str());
}

TEST(file_system, makes_directories) {
    const scratch_dir_t directory;
    EXPECT_TRUE(make_dirs_recursive(directory / "a/b/c"));
    EXPECT_TRUE(make_dirs_recursive(directory / "a/b/c"));
    struct stat made;
    ASSERT_EQ(stat((directory / "a/b").c_str(), &made), 0);
    EXPECT_EQ(made.st_mode & 07777, 0700u);
    EXPECT_FALSE(make_dirs_recursive("a_single_name"));
    EXPECT_FALSE(path_exists("a_single_name"));
    EXPECT_FALSE(make_dirs_recursive(string_t(1'000'000, '/') + "a"));

    EXPECT_TRUE(make_dirs(directory.path(), "d", "e"));
    EXPECT_TRUE(path_is_dir(directory / "d/e"));
    EXPECT_TRUE(make_dirs(directory / "missing", ""));
    EXPECT_FALSE(make_dirs(directory / "missing", "d"));

    // A file in its place is no directory.
    write_file(directory / "file", "");
    EXPECT_FALSE(make_dir(directory / "file"));
    EXPECT_FALSE(make_dirs_recursive(directory / "file"));
    EXPECT_FALSE(make_dirs_recursive(directory / "file/d"));
    EXPECT_THROW(make_dir_or_throw(directory / "file"), unix_exception_t);
    EXPECT_NO_THROW(make_dir_or_throw(directory / "d"));
}

// A peer may ask for them, and fibers have small stacks.
TEST(file_system, makes_hundreds_of_directories_on_a_small_stack) {
    const scratch_dir_t directory;
    string_t path = directory.path();
    for (int i = 0; i < 800; ++i)
        path += "/d";
    const auto make = [](void* wanted) -> void* {
        make_dirs_recursive(*static_cast<string_t*>(wanted));
        return nullptr;
    };
    pthread_attr_t small;
    pthread_attr_init(&small);
    pthread_attr_setstacksize(&small, 128 * 1024);
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &small, make, &path), 0);
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&small);
    EXPECT_TRUE(path_is_dir(path));
}

TEST(file_system, tells_what_a_path_is) {
    const scratch_dir_t directory;
    write_file(directory / "file", "");
    EXPECT_TRUE(path_is_regular_file(directory / "file"));
    EXPECT_TRUE(is_existing_file("/dev/null"));
    EXPECT_FALSE(path_is_regular_file("/dev/null"));
    EXPECT_FALSE(is_existing_file(directory.path()));
    EXPECT_FALSE(is_existing_file(directory / "missing"));
    EXPECT_EQ(file_mtime_us(directory / "missing"), 0);

    for (const auto& [mode, is_rw] :
         {std::pair(0600, true), {0400, false}, {0060, true}, {0006, true}, {0444, false}}) {
        ASSERT_EQ(chmod((directory / "file").c_str(), mode), 0);
        EXPECT_EQ(path_is_rw_for_user(directory / "file"), is_rw) << std::oct << mode;
    }

    make_dir(directory / "d");
    link_to(directory / "d", directory / "link");
    EXPECT_EQ(path_parent(directory / "link"), directory.path());
    EXPECT_EQ(path_parent(directory / "missing"), "/");
}

TEST(file_system, never_renames_onto_something) {
    const scratch_dir_t directory;
    write_file(directory / "a", "a");
    write_file(directory / "b", "b");
    EXPECT_EQ(path_rename(directory / "a", directory / "b"), io_already_exists);
    EXPECT_EQ(path_rename(directory / "a", directory / "c"), io_ok);
    EXPECT_EQ(path_rename(directory / "a", directory / "d"), io_file_not_found);
    EXPECT_EQ(read_file(directory / "b"), "b");
    EXPECT_EQ(read_file(directory / "c"), "a");
    EXPECT_EQ(file_create_new(directory / "b"), io_already_exists);
    EXPECT_EQ(file_create_new(directory / "e"), io_ok);

    // Of many at once, one gets the name.
    std::vector<child_process_t> all;
    for (int i = 0; i < 8; ++i) {
        const string_t own = directory / std::to_string(i).c_str();
        write_file(own, std::to_string(i));
        all.emplace_back([=, &directory] { return path_rename(own, directory / "wanted") == io_ok; });
    }
    int count = 0;
    for (auto& process : all)
        count += process.wait();
    EXPECT_EQ(count, 1);
}

TEST(file_system, copies_files) {
    const scratch_dir_t directory;
    const std::string text(200'000, 'x');
    write_file(directory / "a", text);
    write_file(directory / "b", text + text);
    EXPECT_EQ(file_copy(directory / "a", directory / "b", true), io_already_exists);
    EXPECT_EQ(read_file(directory / "b"), text + text);
    EXPECT_EQ(file_copy(directory / "a", directory / "b", false), io_ok);
    EXPECT_EQ(read_file(directory / "b"), text);
    EXPECT_EQ(file_copy(directory / "missing", directory / "b", false), io_file_not_found);

    // Onto itself, under whatever name; and from a directory, which can't be read.
    link_to(directory / "a", directory / "link");
    for (const char* const same : {"a", "./a", "link"})
        EXPECT_EQ(file_copy(directory / "a", directory / same, false), io_ok) << same;
    EXPECT_EQ(read_file(directory / "a"), text);
    EXPECT_NE(file_copy(directory.path(), directory / "a", false), io_ok);
    EXPECT_EQ(read_file(directory / "a"), text);
    EXPECT_NE(file_copy(directory / "a", "/dev/full", false), io_ok);
}

TEST(file_system, removes_links_and_not_what_they_lead_to) {
    const scratch_dir_t directory;
    make_dir(directory / "other");
    write_file(directory / "other/file", "kept");

    const auto plant = [&] {
        make_dirs_recursive(directory / "tree/a/b");
        write_file(directory / "tree/a/file", "");
        link_to(directory / "other", directory / "tree/a/link");
        link_to(directory / "other/file", directory / "tree/a/b/link");
        link_to(directory / "nowhere", directory / "tree/link");
    };
    plant();
    path_remove_tree(directory / "tree");
    EXPECT_EQ(dir_list(directory / "tree/a/b").count(), 2u); // "." and ".."
    EXPECT_EQ(dir_list(directory / "tree/a").count(), 3u);
    EXPECT_EQ(dir_list(directory / "tree").count(), 3u);
    plant();
    path_remove_dir_tree(directory / "tree");
    EXPECT_FALSE(path_exists(directory / "tree"));

    for (const char* const name : {"link", "link/"}) {
        link_to(directory / "other", directory / "link");
        path_remove_tree(directory / name);
        EXPECT_FALSE(path_exists(directory / "link"));
    }
    EXPECT_EQ(read_file(directory / "other/file"), "kept");
    path_remove_dir_tree(directory / "other/file"); // no directory
    EXPECT_EQ(read_file(directory / "other/file"), "kept");
}

TEST(file_system, lists_every_name) {
    const scratch_dir_t directory;
    write_file(directory / ".hidden", "");
    EXPECT_EQ(dir_list(directory.path()).count(), 3u);
    EXPECT_TRUE(dir_list(directory.path()).contains(".hidden"));
    EXPECT_TRUE(dir_list(directory / "missing").is_empty());
}

TEST(file_system, finds_a_free_numbered_name) {
    const scratch_dir_t directory;
    setenv("FOLDER", directory.path().c_str(), 1);
    EXPECT_EQ(unique_numbered_path("$FOLDER", "session %i.kelvane"), directory / "session 0.kelvane");
    write_file(directory / "session 0.kelvane", "");
    write_file(directory / "session 1.kelvane", "");
    EXPECT_EQ(unique_numbered_path("$FOLDER", "session %i.kelvane"), directory / "session 2.kelvane");
}

TEST(file_system, probes_for_pipes_in_several_processes_at_once) {
    const scratch_dir_t directory;
    EXPECT_FALSE(dir_supports_fifo(directory / "missing"));
    std::vector<child_process_t> all;
    for (int i = 0; i < 4; ++i) {
        all.emplace_back([&] {
            int failures = 0;
            for (int round = 0; round < 500; ++round)
                failures += !dir_supports_fifo(directory.path());
            return failures != 0;
        });
    }
    for (auto& process : all)
        EXPECT_EQ(process.wait(), 0);
    EXPECT_EQ(dir_list(directory.path()).count(), 2u);
}

} // namespace
} // namespace base
