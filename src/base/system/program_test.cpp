/*
 * Walks through the standard, a custom and an overlong prefix; the first checks need a process
 * where none has been set.
 */
#include "base/system/program.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(program, carries_the_name_of_a_custom_build) {
    EXPECT_STREQ(product_config_prefix(), "kl");
    EXPECT_STREQ(program_name(), "kelvane");
    set_custom_prefix("xy");
    EXPECT_STREQ(product_config_prefix(), "xy");
    EXPECT_STREQ(program_name(), "kelvane_xy");
    set_custom_prefix("a_prefix_that_is_much_too_long_for_it");
    EXPECT_STREQ(program_name(), "kelvane_a_prefix_that_is_much_t");
    // Gives later tests in this process the standard names again.
    set_custom_prefix("kl");
    EXPECT_STREQ(program_name(), "kelvane");
}

} // namespace
} // namespace base
