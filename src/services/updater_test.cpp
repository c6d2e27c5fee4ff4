#include "services/updater.h"

#include <gtest/gtest.h>

namespace app {
namespace {

TEST(tried_build, is_tried_again_only_where_a_relay_was_missing) {
    constexpr uint64_t now = 1'800'000'000, hour = 3600;
    const struct {
        tried_build_t tried;
        uint64_t offered;
        bool is_ruled_out;
    } cases[] = {
        {{}, 200, false},
        {{.build = 200}, 200, true}, // it doesn't work
        {{.build = 200}, 201, false},
        {{.build = 200, .offline_s = now - hour}, 200, true},
        {{.build = 200, .offline_s = now - hour}, 201, false},
        {{.build = 200, .offline_s = now - 25 * hour}, 200, false},
        {{.build = 200, .offline_s = now + hour}, 200, false}, // a clock that was wrong
    };
    for (const auto& [tried, offered, is_ruled_out] : cases)
        EXPECT_EQ(tried.rules_out(offered, now), is_ruled_out) << offered << " " << tried.offline_s;
}

} // namespace
} // namespace app
