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

TEST(hash, of_an_unknown_algorithm_is_empty) {
    hash_t hash(static_cast<hash_algorithm_t>(7));
    hash.update(bytes_of("abc"));
    EXPECT_EQ(hash.size(), 0u);
    EXPECT_TRUE(hash.final().is_empty());
}

} // namespace
} // namespace base
