#include "base/files/directories.h"

#include <gtest/gtest.h>

#include <regex>

#include "base/files/file_system.h"
#include "base/files/test_support.h"

namespace base {
namespace {

TEST(directories, give_paths_once_they_are_known) {
    EXPECT_EQ(user_config_path("themes", "dark"), "");
    EXPECT_EQ(product_folder_path(), "");
    EXPECT_EQ(recordings_dir(), "");

    const scratch_dir_t home;
    directories_t found;
    found.user_config = home.path();
    found.system_config = home / "etc";
    found.videos = home / "videos";
    dirs_setup(found);
    make_dir(home / "videos");
    EXPECT_EQ(user_config_path("themes"), home / "themes");
    EXPECT_FALSE(path_exists(home / "themes"));
    EXPECT_EQ(user_config_path("themes", "dark"), home / "themes/dark");
    EXPECT_TRUE(path_is_dir(home / "themes"));
    EXPECT_EQ(user_config_path(""), home.path());
    EXPECT_EQ(system_config_path("system.conf"), home / "etc/system.conf");
    EXPECT_EQ(product_folder_path(), home / "videos/Kelvane");
    EXPECT_TRUE(path_is_dir(home / "videos/Kelvane"));
    EXPECT_EQ(documents_product_path("a", "b"), ""); // this process has no documents
    dirs_setup({});
}

TEST(directories, hold_files_of_unique_names) {
    const string_t name = unique_file_name("a", "b");
    EXPECT_TRUE(std::regex_match(name.c_str(), std::regex("a-[0-9A-F]{1,16}-b"))) << name.c_str();
    EXPECT_NE(unique_file_name("a", "b"), name);
}

} // namespace
} // namespace base
