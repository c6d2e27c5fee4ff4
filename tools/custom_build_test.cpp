/*
 * Runs the finished tool as a command and reads its container back with the program's own
 * functions, so that writer and reader are held to the same format. Failures are judged by the
 * exit status.
 */
#include "config/custom_build.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/files/test_support.h"
#include "base/text/format.h"

namespace base {
namespace {

int make_container(const string_t& folder, const string_t& container) {
    return std::system(string_format(TOOLS "/custom_build '%S' '%S' 2>&1", folder, container).c_str());
}

TEST(custom_build_tool, makes_a_container_that_the_program_reads) {
    const scratch_dir_t scratch;
    const string_t folder = scratch / "acme", container = scratch / "container";
    std::filesystem::create_directory(folder.c_str());
    // The length is given because the text contains a zero byte: without it the string would end
    // after six bytes instead of eight.
    const std::string icon("\x89PNG\r\n\0\n", 8);
    write_file(folder + "/custom_icon", icon);
    write_file(folder + "/custom_overrides", "kl.custom_client_id=acme\n");
    ASSERT_EQ(make_container(folder, container), 0);

    const std::string bytes = read_file(container);
    EXPECT_EQ(bytes.size(), 524268u);
    // The client's name must not be readable in the container, which the tool scrambles before
    // writing.
    EXPECT_EQ(bytes.find("acme"), std::string::npos);
    builtin_blobs_set(bytes);
    EXPECT_EQ(find_builtin_blob("custom_icon"), icon);
    EXPECT_EQ(custom_client_id(), "acme");
}

TEST(custom_build_tool, refuses_what_makes_no_container) {
    const scratch_dir_t scratch;
    const string_t folder = scratch / "acme", container = scratch / "container";
    EXPECT_NE(make_container(folder, container), 0);
    std::filesystem::create_directory(folder.c_str());
    // The content alone fills the container; the header, the name and the lengths come on top and
    // exceed the limit.
    write_file(folder + "/custom_logo", std::string(524268, 'x'));
    EXPECT_NE(make_container(folder, container), 0);
    // The tool checks the size before it opens the output, so a refusal leaves no file behind.
    EXPECT_FALSE(std::filesystem::exists(container.c_str()));
}

} // namespace
} // namespace base
