#include "base/processes/login_session.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace base {
namespace {

TEST(login_session, is_the_own_user_until_somebody_knows_better) {
    EXPECT_EQ(own_login_session().user_id, getuid());
    EXPECT_EQ(active_login_session(), own_login_session());
}

TEST(login_session, tells_its_observers_of_each_change) {
    int calls = 0;
    {
        const login_session_observer_t observer([&] { ++calls; });
        const login_session_t somebody{7, 1000, ":1"};
        login_session_set(somebody);
        login_session_set(somebody);
        EXPECT_EQ(active_login_session(), somebody);
        EXPECT_EQ(calls, 1);

        login_session_set({});
        EXPECT_EQ(active_login_session(), std::nullopt);
        EXPECT_EQ(calls, 2);
    }
    login_session_set(own_login_session());
    EXPECT_EQ(calls, 2);
}

} // namespace
} // namespace base
