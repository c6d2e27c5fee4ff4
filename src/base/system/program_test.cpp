#include "base/system/program.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <utility>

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
    set_custom_prefix("kl");
    EXPECT_STREQ(program_name(), "kelvane");
    EXPECT_TRUE(has_custom_prefix());
}

TEST(program, speaks_the_language_of_the_environment) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "en"},
        {"en_US.UTF-8", "en"},
        {"de_DE.UTF-8", "de"},
        {"zh_CN.UTF-8", "zh"},
        {"zh_CN", "zh"},
        {"zh_HK.UTF-8", "zh-cl"},
        {"pt_BR.UTF-8", "pt-br"},
        {"pt_PT.UTF-8", "pt"},
        {"C.UTF-8", "C.UTF-8"},
    };
    for (const auto& [locale, language] : cases) {
        setenv("LANG", locale, 1);
        EXPECT_EQ(ui_language_from_env(), language) << locale;
    }
    unsetenv("LANG");
    EXPECT_EQ(ui_language_from_env(), "en");
}

} // namespace
} // namespace base
