/*
 * Checks that the release constants agree with each other, that versions unpack and compare by
 * number, and that the first version set for the process stays.
 */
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

TEST(version, is_compared_by_numbers) {
    const version_t packed = version_t::from_packed((6ull << 32) + (2ull << 16) + 1);
    EXPECT_EQ(packed.to_string(), "6.2.1");
    // Compared as text, "6.10.0" would come before "6.2.1".
    EXPECT_LT(packed, (version_t{.major = 6, .minor = 10}));
    // The builds differ, 7 against 0, and still the two rank as equal.
    EXPECT_TRUE(std::is_eq(packed <=> version_t{.major = 6, .minor = 2, .patch = 1, .build = 7}));
}

TEST(version, of_the_program_is_set_once) {
    // Needs a process in which nothing has set the version yet, since no call clears it.
    EXPECT_FALSE(program_version().is_set());
    program_version_set(version_t::from_packed(1ull << 32));
    program_version_set(version_t::from_packed(2ull << 32));
    EXPECT_EQ(program_version().major, 1u);
}

} // namespace
} // namespace base
