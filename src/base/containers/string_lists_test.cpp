#include "base/containers/string_lists.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(string_list, joins_and_splits) {
    EXPECT_EQ(string_join(string_array_t{"a", "b", "c"}, "; "), "a; b; c");
    EXPECT_EQ(string_join(string_array_t{"", ""}, ""), "");
    string_array_t pieces;
    string_split("a;;b;", pieces, ';', false);
    string_split("a;;b;", pieces, ';', true);
    EXPECT_EQ(pieces, (string_array_t{"a", "b", "a", "", "b", ""}));
}

} // namespace
} // namespace base
