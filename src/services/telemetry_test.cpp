#include "services/telemetry.h"

#include <gtest/gtest.h>

namespace app {
namespace {

TEST(telemetry_consents, end_with_the_relays_note) {
    const char stored[] = "7,2,99,1;7,2,98,1;7,3,99,0;";
    EXPECT_EQ(telemetry_consents_without({7, 2, 99, 0}, stored), "7,2,98,1;7,3,99,0;");
    EXPECT_EQ(telemetry_consents_without({7, 2, 9, 1}, stored), stored);
    EXPECT_EQ(telemetry_consents_without({7, 2, 99, 1}, ""), "");
}

} // namespace
} // namespace app
