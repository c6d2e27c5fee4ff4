#include "ui/session/computer_name.h"

#include <gtest/gtest.h>

namespace app {
namespace {

TEST(readable_address, has_an_id_in_groups) {
    constexpr std::pair<const char*, const char*> rows[] = {{"123456789", "123 456 789"},
                                                            {"123 456 789", "123 456 789"},
                                                            {"1234567890", "1 234 567 890"},
                                                            {"10.0.0.2", "10.0.0.2"},
                                                            {"anna123456@kl", "anna123456@kl"},
                                                            {"-", "-"}};
    for (const auto& [address, shown] : rows)
        EXPECT_EQ(readable_address(address), shown);
}

} // namespace
} // namespace app
