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

} // namespace
} // namespace base
