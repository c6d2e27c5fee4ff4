/*
 * Checks that the password database goes before the environment, and that the environment answers
 * for a user without an account.
 */
#include "base/system/user.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "base/files/test_support.h"

namespace base {
namespace {

TEST(user, is_known_by_the_password_database) {
    const auto root = find_user(0);
    ASSERT_TRUE(root);
    EXPECT_EQ(root->name, "root");
    EXPECT_FALSE(find_user(54321));
    if (const auto self = find_user(getuid())) {
        // Differs from the account's directory, to show which source wins.
        setenv("HOME", "/elsewhere", 1);
        EXPECT_EQ(home_dir(), self->home);
        EXPECT_EQ(user_name_lookup(), self->name);
    }
}

TEST(user, is_known_by_the_environment_without_an_account) {
    if (getuid() != 0)
        GTEST_SKIP() << "only root can become another user";
    // A child does this, because a process that gives up root this way can't take it back.
    child_process_t stranger([] {
        if (setuid(54321) != 0)
            return 1;
        setenv("HOME", "/elsewhere", 1);
        setenv("USER", "someone", 1);
        if (home_dir() != "/elsewhere" || user_name_lookup() != "someone")
            return 2;
        unsetenv("HOME");
        unsetenv("USER");
        // With both variables gone, the home is empty; 54321 lies above the system users' range,
        // which ends at 999.
        return home_dir() == "" && user_name_lookup() == "Unknown" && !is_system_user() ? 0 : 3;
    });
    EXPECT_EQ(stranger.wait(), 0);
}

} // namespace
} // namespace base
