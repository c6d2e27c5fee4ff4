#include "base/system/version.h"

#include <gtest/gtest.h>

#include <string>

namespace base {
namespace {

// A release changes the numbers by hand: none of the texts may be forgotten.
TEST(version, says_the_same_in_numbers_and_in_texts) {
    const std::string numbers = std::to_string(version_major) + "." + std::to_string(version_minor) + "." +
                                std::to_string(version_patch);
    EXPECT_EQ(version_text, numbers);
    EXPECT_EQ(release_label, "linux_release_" + numbers);
}

TEST(version, is_compared_by_stamp_or_by_numbers) {
    const version_t packed = version_t::from_packed((6ull << 32) + (2ull << 16) + 1);
    EXPECT_EQ(packed.to_string(), "6.2.1");
    version_t later = {.major = 6, .minor = 10, .patch = 0, .suffix = "-beta"};
    EXPECT_EQ(later.to_string(), "6.10.0-beta");
    EXPECT_LT(packed, later);
    EXPECT_TRUE(later.is_newer_than(packed));
    EXPECT_FALSE(packed.is_newer_than(packed));

    version_t stamped = packed;
    stamped.stamp = 20260102030405;
    EXPECT_EQ(stamped, packed); // one stamp tells nothing
    later.stamp = 20260101000000;
    EXPECT_TRUE(stamped.is_newer_than(later));
    EXPECT_LT(stamped, later);
    later.stamp = stamped.stamp;
    EXPECT_EQ(stamped, later);
}

TEST(version, of_the_program_is_set_once) {
    EXPECT_FALSE(program_version().is_set());
    program_version_set(version_t::from_packed(1ull << 32));
    program_version_set(version_t::from_packed(2ull << 32));
    EXPECT_EQ(program_version().major, 1u);
}

} // namespace
} // namespace base
