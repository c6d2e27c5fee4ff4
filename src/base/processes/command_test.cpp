#include "base/processes/command.h"

#include <gtest/gtest.h>

#include "base/system/clocks.h"

namespace base {
namespace {

TEST(commands, run_side_by_side_for_a_limited_time) {
    const string_array_t commands[] = {{"echo", "$HOME; *"},
                                       {"sh", "-c", "sleep 0.5; echo late; exit 3"},
                                       {"sh", "-c", "echo begun; sleep 100 & sleep 100"},
                                       {"/nowhere/nothing"},
                                       {"head", "-c", "100000", "/dev/zero"}};
    const uint64_t begin = monotonic_ms();
    const auto results = run_commands(commands, 10000);
    EXPECT_LT(monotonic_ms() - begin, 60000u); // and not 100 seconds
    ASSERT_EQ(results.size(), 5u);
    EXPECT_EQ(results[0].output, "$HOME; *\n"); // no shell has seen it
    EXPECT_EQ(results[0].status, 0);
    EXPECT_EQ(results[1].output, "late\n");
    EXPECT_EQ(results[1].status, 3);
    EXPECT_EQ(results[2].output, "begun\n");
    EXPECT_NE(results[2].status, 0);
    EXPECT_EQ(results[3].status, -1);
    EXPECT_EQ(results[4].output.length(), 100000u);
}

} // namespace
} // namespace base
