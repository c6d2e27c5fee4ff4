#include "base/text/tokenizer.h"

#include <gtest/gtest.h>

#include "base/containers/string_lists.h"

namespace base {
namespace {

string_array_t fields(const char* text, const char* delimiters, bool skip_empty) {
    string_array_t found;
    for (tokenizer_t it(text, delimiters, skip_empty); it.has_token(); it.next())
        found.push(it.token());
    return found;
}

TEST(tokenizer, gives_every_field) {
    EXPECT_EQ(fields("a,,b,", ",", false), (string_array_t{"a", "", "b", ""}));
    EXPECT_EQ(fields("a,,b,", ",", true), (string_array_t{"a", "b"}));
    EXPECT_EQ(fields("a, b;c", ", ;", true), (string_array_t{"a", "b", "c"}));
    EXPECT_EQ(fields("", ",", false), (string_array_t{""}));
    EXPECT_EQ(fields("", ",", true), string_array_t());

    tokenizer_t it("a,,b", ",", true);
    EXPECT_TRUE(it.next());
    EXPECT_FALSE(it.next());
    EXPECT_FALSE(it.next());
    EXPECT_EQ(it.token(), "");
}

} // namespace
} // namespace base
