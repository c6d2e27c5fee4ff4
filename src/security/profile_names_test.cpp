#include "security/profile_names.h"

#include <gtest/gtest.h>

namespace app {
namespace {

TEST(profile_choices, tell_a_users_own_from_a_built_in_one) {
    const string_array_t names = {profile_default, "Standard", "Friends"};
    EXPECT_EQ(profile_choices(names, translations_t("de")),
              (string_array_t{"Standard", "\"Standard\"", "Friends"}));
    EXPECT_EQ(profile_choices(names, translations_t("en")),
              (string_array_t{"Default", "Standard", "Friends"}));
}

} // namespace
} // namespace app
