/*
 * Runs a table of texts through the parser and writes the result back, so that both directions are
 * checked at once.
 */
#include "base/system/color.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(color, is_read_and_written_as_settings_keep_it) {
    const struct {
        const char *text, *written; // null: refused
    } cases[] = {
        {"#FF0000", "#FF0000FF"},
        {"#ff000080", "#FF000080"},
        {"#12345678AB", "#12345678"},
        {"#12345678zz", "#12345678"},
        {"#FF000", nullptr},
        {"#FF0000F", nullptr},
        {"FF0000FF", nullptr},
        {"#GG0000", nullptr},
        {"#-F0000", nullptr},
        {"", nullptr},
        {"#", nullptr},
    };
    for (const auto& c : cases) {
        // The four values differ, so a refused text that changed or swapped a channel would no
        // longer give "#01020304".
        color_t color{1, 2, 3, 4};
        EXPECT_EQ(string_parse_color(c.text, color), c.written != nullptr) << c.text;
        EXPECT_EQ(color.to_string(), c.written ? c.written : "#01020304") << c.text;
    }
}

} // namespace
} // namespace base
