/*
 * Checks that a path without a file and a path that opens but can't be read both give no digest,
 * and that asking creates no file.
 */
#include "base/crypto/digest.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace base {
namespace {

TEST(file_digest, needs_a_file_that_can_be_read_and_makes_none) {
    const std::string missing = (std::filesystem::temp_directory_path() / "digest_of_nothing").string();
    EXPECT_FALSE(file_digest(missing, hash_algorithm_t::sha256).is_set());
    EXPECT_FALSE(std::filesystem::exists(missing));
    EXPECT_FALSE(file_digest("/", hash_algorithm_t::sha256).is_set()); // can be opened, but not read
}

} // namespace
} // namespace base
