/*
 * Checks the path functions and the expansion of shell words against tables of inputs and expected
 * texts. The last test also looks in a scratch directory for the trace that a command would leave
 * if it ran.
 */
#include "base/files/paths.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "base/files/test_support.h"

namespace base {
namespace {

TEST(paths, are_joined_as_they_stand) {
    EXPECT_EQ(path_join("/a", "b", "c"), "/a/b/c");
    EXPECT_EQ(path_join("/a", "", "c"), "/a/c");
    EXPECT_EQ(path_join("/a/", "b"), "/a//b");
    EXPECT_EQ(path_join("", "a"), "/a");
    EXPECT_EQ(path_append("/a/", "b"), "/a/b");
    EXPECT_EQ(path_append("/a", "b"), "/a/b");
    EXPECT_EQ(path_append("", "b"), "/b");
}

TEST(paths, are_cleaned_of_what_a_user_pasted_around_them) {
    // In the first case the trimming stops at the backslash, which then becomes a slash and is cut
    // off as the last one: "dir\" gives "dir/", then "dir".
    const std::pair<const char*, const char*> cases[] = {
        {"  \"dir\\\"  ", "dir"},
        {"\"C:\\my files\\\"\r\n", "C:/my files"},
        {"/a/b//", "/a/b"},
        {"///", "/"},
        {" \" ", ""},
        {"", ""},
    };
    for (const auto& [typed, cleaned] : cases)
        EXPECT_EQ(path_clean(typed), cleaned) << typed;
}

TEST(paths, end_with_the_file_name) {
    EXPECT_EQ(path_file_name("/a/b.txt"), "b.txt");
    EXPECT_EQ(path_file_name("C:\\a\\b.txt"), "b.txt");
    EXPECT_EQ(path_file_name("/a/"), "");
    EXPECT_EQ(path_file_name("b.txt"), "b.txt");
}

TEST(shell_words, are_expanded_and_keep_the_blanks_between_them) {
    setenv("HOME", "/home/someone", 1);
    setenv("TWO", "a b", 1);
    unsetenv("UNKNOWN");
    // The blank in TWO splits its value into two words, which are joined again with one blank. An
    // unset variable expands to nothing, without an error. wordexp refuses the bare ";", so that
    // word stays as it is.
    const std::pair<const char*, const char*> cases[] = {
        {"~/x", "/home/someone/x"},
        {"$HOME/x  ${HOME}", "/home/someone/x  /home/someone"},
        {" $TWO ", " a b "},
        {"\"$HOME/x\"", "/home/someone/x"},
        {"$UNKNOWN x", " x"},
        {"a;b", "a;b"},
        {"~/Anna's files of Pete's", "/home/someone/Anna's files of Pete's"},
        {"$HOME/l'eau d'Arc'", "/home/someone/l'eau d'Arc'"},
        {"", ""},
    };
    for (const auto& [text, expanded] : cases)
        EXPECT_EQ(shell_expand_words(text), expanded) << text;
}

// The texts come from configuration files.
TEST(shell_words, never_run_a_command) {
    const scratch_dir_t directory;
    // Each command would create this file. ${IFS} stands in for the blank, at which the text would
    // be split before the expansion.
    setenv("MARK", (directory / "mark").c_str(), 1);
    for (const char* const text : {"$(touch${IFS}$MARK)",
                                   "`touch${IFS}$MARK`",
                                   "\"$(touch${IFS}$MARK)\"",
                                   "${UNKNOWN:-$(touch${IFS}$MARK)}",
                                   "$((`touch${IFS}$MARK`))",
                                   "$(>$MARK)"})
        EXPECT_EQ(shell_expand_words(text), text);
    EXPECT_FALSE(std::filesystem::exists(std::getenv("MARK")));
}

} // namespace
} // namespace base
