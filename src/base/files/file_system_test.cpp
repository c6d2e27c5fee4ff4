/*
 * Runs the path functions on real files, mostly below a scratch directory that each test makes for
 * itself, and checks what they leave behind with stat, dir_list and read_file. The expected
 * numbers count "." and "..", which dir_list reports too. The tests for removal plant links that
 * lead out of the tree and then look at the far end, since a removal that followed one would do
 * its damage there.
 */
#include "base/files/file_system.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/stat.h>

#include <filesystem>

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
    // Looks at b, which is a mere parent of c: the directories made on the way get 0700 too.
    struct stat made;
    ASSERT_EQ(stat((directory / "a/b").c_str(), &made), 0);
    EXPECT_EQ(made.st_mode & 07777, 0700u);
    // A single name is all first level, which isn't made. The next check sees that nothing was
    // left in the working directory.
    EXPECT_FALSE(make_dirs_recursive("a_single_name"));
    EXPECT_FALSE(path_exists("a_single_name"));
    EXPECT_FALSE(make_dirs_recursive(string_t(1'000'000, '/') + "a"));

    // A file in its place is no directory.
    write_file(directory / "file", "");
    EXPECT_FALSE(make_dir(directory / "file"));
    EXPECT_FALSE(make_dirs_recursive(directory / "file"));
    EXPECT_FALSE(make_dirs_recursive(directory / "file/d"));
    EXPECT_THROW(make_dir_or_throw(directory / "file"), unix_exception_t);
    EXPECT_NO_THROW(make_dir_or_throw(directory / "a"));
}

// A peer may ask for them, and fibers have small stacks.
TEST(file_system, makes_hundreds_of_directories_on_a_small_stack) {
    const scratch_dir_t directory;
    string_t path = directory.path();
    // 800 levels on 128 KiB leave about 163 bytes for each, so a recursion with a stack frame for
    // every level would overflow.
    for (int i = 0; i < 800; ++i)
        path += "/d";
    const auto make = [](void* wanted) -> void* {
        // The result is dropped here. path_is_dir tells after the join, until which path must stay
        // alive.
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
    EXPECT_EQ(file_mtime_us(directory / "missing"), 0);

    // The file is this process's own, yet 0060 and 0006 count: rights given to the group or to
    // others are enough. 0400 and 0444 must fail for root as well, whom access() would let write.
    for (const auto& [mode, is_rw] :
         {std::pair(0600, true), {0400, false}, {0060, true}, {0006, true}, {0444, false}}) {
        ASSERT_EQ(chmod((directory / "file").c_str(), mode), 0);
        EXPECT_EQ(path_is_rw_for_user(directory / "file"), is_rw) << std::oct << mode;
    }
}

TEST(file_system, removes_links_and_not_what_they_lead_to) {
    const scratch_dir_t directory;
    make_dir(directory / "other");
    write_file(directory / "other/file", "kept");

    // Plants links to a directory, to a file and to nothing. create_symlink throws where a name is
    // taken, so the second call also proves that path_remove_tree took the links away.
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
    // "b" is left beside "." and "..", and one level up it is "a".
    EXPECT_EQ(dir_list(directory / "tree/a").count(), 3u);
    EXPECT_EQ(dir_list(directory / "tree").count(), 3u);
    plant();
    path_remove_dir_tree(directory / "tree");
    EXPECT_FALSE(path_exists(directory / "tree"));

    // With a slash at its end, the system would take the name for the directory behind the link.
    // The link must go all the same, and that directory keep its file.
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
    // Not even "." and ".." come from a directory that can't be read, so the list is empty.
    EXPECT_TRUE(dir_list(directory / "missing").is_empty());
}

} // namespace
} // namespace base
